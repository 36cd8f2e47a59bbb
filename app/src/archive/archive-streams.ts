import type { ArchivePort, ArchiveStream } from '../../../lib/chat/archive-port.ts';
import { isRecord } from '../../../lib/check.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import { KINDS } from '../../../lib/room/kinds.ts';
import { readRecord, writeRecord } from '../records/records.ts';
import type { DeviceStore, PersonStore } from '../records/stores.ts';
import { createDailyQuestions } from './daily-questions.ts';
import { createReseedPace, type ReseedPace } from './reseed-pace.ts';
import type { RoomArchive } from './room-archive.ts';
import { streamTag } from './sealed-event.ts';
import { createWholeSpans } from './whole-spans.ts';

/**
 * Which streams of the archive belong to a room. Their names come from the room's keys, so once those are gone the streams could
 * not be found any more, not even to remove them.
 */
export type RoomArchives = {
  /** What a person's conversations and session in the room see, for as long as they are open. */
  of(roomId: string, records: PersonStore): ArchivePort;
  /** What it keeps of the room's conversations under the keys of that id. */
  conversationsUnder(roomId: string, epoch: string): readonly ArchiveStream[];
  /** The ids of all keys under which it keeps conversations of the room. */
  keysInUse(roomId: string): ReadonlySet<string>;
  /**
   * Gives all events of a room that moves, but for those that its node may not have either, and those under `oldKeys`, named by
   * their ids. Fails rather than leave anything else out.
   */
  everythingOf(roomId: string, oldKeys?: readonly string[]): Promise<readonly NostrEvent[]>;
  /** Forgets a room. Work that began before writes nothing of it any more. */
  forgetRoom(roomId: string): Promise<void>;
  /** Waits until everything of all rooms is written. False when the disk does not take it. */
  flushed(): Promise<boolean>;
  /** The times at which relays get back what they have lost of any room. */
  readonly pace: ReseedPace;
};

/** `epoch` is the id of the keys under which it was written, when that is not `d` itself. */
type RoomStream = ArchiveStream & { readonly epoch?: string | undefined };

const STREAMS = 'quendle.archive-streams.v1.';

export function createRoomArchives(archive: RoomArchive, store: DeviceStore, clock: Clock): RoomArchives {
  const askDaily = createDailyQuestions(clock);
  /** The streams that this window has put on the list of a room. */
  const noted = new Map<string, readonly RoomStream[]>();
  const timesForgotten = new Map<string, number>();
  const streamsOf = (roomId: string) => readRecord(store, STREAMS + roomId, readStreams) ?? [];

  function note(roomId: string, stream: RoomStream): void {
    const before = noted.get(roomId) ?? [];
    if (before.some((each) => isSame(each, stream))) return;
    const all = [...before, stream];
    noted.set(roomId, all);
    // all of them, because another window that wrote at the same moment may have left some out
    writeRecord(store, STREAMS + roomId, unite(streamsOf(roomId), all));
  }

  function strike(roomId: string, stream: RoomStream): void {
    const isOther = (each: RoomStream) => !isSame(each, stream);
    noted.set(roomId, (noted.get(roomId) ?? []).filter(isOther));
    const left = streamsOf(roomId).filter(isOther);
    if (left.length > 0) writeRecord(store, STREAMS + roomId, left);
    else store.remove(STREAMS + roomId);
  }

  /** Removes streams. One that cannot be removed does not hold up the others, and stays on the list. */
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
      const before = timesForgotten.get(roomId);
      const isForgotten = () => timesForgotten.get(roomId) !== before;
      const spans = createWholeSpans(records, roomId, askDaily);
      return {
        keep(event, options = {}) {
          if (isForgotten()) return;
          const d = streamTag(event);
          const epoch = options.epoch === d ? undefined : options.epoch;
          try {
            if (d) note(roomId, { kind: event.kind, d, epoch });
          } catch (error) {
            console.warn('A room’s list of archive streams could not be saved:', error);
          }
          archive.keep(event, options);
        },
        read: archive.read,
        written: archive.written,
        spans: { ...spans, set: (name, span) => isForgotten() || spans.set(name, span) },
      };
    },
    conversationsUnder: (roomId, epoch) =>
      streamsOf(roomId).filter(({ kind, d, epoch: own = d }) => kind === KINDS.CHAT && own === epoch),
    keysInUse: (roomId) =>
      new Set(streamsOf(roomId).flatMap(({ kind, d, epoch = d }) => (kind === KINDS.CHAT ? epoch : []))),
    async everythingOf(roomId, oldKeys = []) {
      const streams = streamsOf(roomId).flatMap(({ kind, d, epoch = d }) =>
        oldKeys.includes(epoch) ? [] : { kind, d },
      );
      const { entries } = streams.length > 0 ? await archive.migrationSnapshot(streams) : { entries: [] };
      return entries.flatMap(({ event, quiet, atHome }) => (quiet && !atHome ? [] : event));
    },
    forgetRoom(roomId) {
      timesForgotten.set(roomId, (timesForgotten.get(roomId) ?? 0) + 1);
      // these are known also when the list is damaged
      const own = [KINDS.CHAT, KINDS.ROOM_REKEY].map((kind) => ({ kind, d: roomId }));
      return forget(roomId, unite(unite(own, noted.get(roomId) ?? []), streamsOf(roomId)));
    },
    flushed: archive.flushed,
    pace: createReseedPace(clock),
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
