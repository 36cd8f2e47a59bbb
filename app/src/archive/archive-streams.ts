import type { ArchivePort, ArchiveStream } from '../../../lib/chat/archive-port.ts';
import { isRecord } from '../../../lib/check.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import { KINDS } from '../../../lib/room/kinds.ts';
import { readRecord, writeRecord } from '../records/records.ts';
import type { DeviceStore, PersonStore } from '../records/stores.ts';
import { createDailyQuestions } from './daily-questions.ts';
import type { RoomArchive } from './room-archive.ts';
import { streamTag } from './sealed-event.ts';
import { createWholeSpans } from './whole-spans.ts';

/**
 * Which streams of the archive belong to a room. Their names come from the room's keys, so once those are gone nobody could
 * find them any more, not even to remove them.
 */
export type RoomArchives = {
  /** What a person's conversations and session in the room see, for as long as they are open. */
  of(roomId: string, records: PersonStore): ArchivePort;
  /** What it keeps of the room's conversations under the keys of that id. */
  conversationsUnder(roomId: string, epoch: string): readonly ArchiveStream[];
  /** Removes what was written under keys that nobody has any more. The rekeys and the room's first key stay. */
  forgetEpochs(roomId: string, epochs: readonly string[]): Promise<void>;
  forgetRoom(roomId: string): Promise<void>;
  /** Waits until everything of all rooms is written. False when the disk does not take it. */
  flushed(): Promise<boolean>;
};

/** `epoch` is the id of the keys under which it was written, when that is not `d` itself. */
type RoomStream = ArchiveStream & { readonly epoch?: string | undefined };

const STREAMS = 'quendle.archive-streams.v1.';

export function createRoomArchives(archive: RoomArchive, store: DeviceStore, clock: Clock): RoomArchives {
  const askDaily = createDailyQuestions(clock);
  const streamsOf = (roomId: string) => readRecord(store, STREAMS + roomId, readStreams) ?? [];

  function strike(roomId: string, stream: RoomStream): void {
    const left = streamsOf(roomId).filter((each) => !isSame(each, stream));
    if (left.length > 0) writeRecord(store, STREAMS + roomId, left);
    else store.remove(STREAMS + roomId);
  }

  /** One that cannot be removed keeps no other from it, and stays on the list. */
  async function forget(roomId: string, streams: readonly RoomStream[]): Promise<void> {
    const ends = await Promise.allSettled(
      streams.map(async (stream) => {
        await archive.forget(stream);
        strike(roomId, stream);
      }),
    );
    const failed = ends.find((end) => end.status === 'rejected');
    if (failed) throw failed.reason;
  }

  return {
    of(roomId, records) {
      let noted: readonly RoomStream[] = [];

      function note(stream: RoomStream): void {
        if (noted.some((each) => isSame(each, stream))) return;
        noted = [...noted, stream];
        // all of them, because another window that wrote at the same moment may have left some out
        writeRecord(store, STREAMS + roomId, unite(streamsOf(roomId), noted));
      }

      return {
        keep(event, options = {}) {
          const d = streamTag(event);
          const epoch = options.epoch === d ? undefined : options.epoch;
          try {
            if (d) note({ kind: event.kind, d, epoch });
          } catch (error) {
            console.warn('A room’s list of archive streams could not be saved:', error);
          }
          archive.keep(event, options);
        },
        read: archive.read,
        written: archive.written,
        spans: createWholeSpans(records, roomId, askDaily),
      };
    },
    conversationsUnder: (roomId, epoch) =>
      streamsOf(roomId).filter(({ kind, d, epoch: own = d }) => kind === KINDS.CHAT && own === epoch),
    forgetEpochs(roomId, epochs) {
      const isOver = ({ kind, d, epoch = d }: RoomStream) =>
        kind !== KINDS.ROOM_REKEY && epoch !== roomId && epochs.includes(epoch);
      return forget(roomId, streamsOf(roomId).filter(isOver));
    },
    forgetRoom(roomId) {
      // these two are known also when the list is damaged
      const own = [KINDS.CHAT, KINDS.ROOM_REKEY].map((kind) => ({ kind, d: roomId }));
      return forget(roomId, unite(own, streamsOf(roomId)));
    },
    flushed: archive.flushed,
  };
}

const isSame = (a: RoomStream, b: RoomStream): boolean => a.kind === b.kind && a.d === b.d;

const unite = (streams: readonly RoomStream[], more: readonly RoomStream[]): readonly RoomStream[] => [
  ...streams,
  ...more.filter((each) => !streams.some((known) => isSame(known, each))),
];

function readStreams(value: unknown): readonly RoomStream[] | null {
  return Array.isArray(value) ? value.flatMap((each) => readStream(each) ?? []) : null;
}

function readStream(value: unknown): RoomStream | null {
  if (!isRecord(value) || !Number.isSafeInteger(value.kind) || typeof value.d !== 'string') return null;
  const { kind, d, epoch } = value;
  return { kind: kind as number, d, epoch: typeof epoch === 'string' ? epoch : undefined };
}
