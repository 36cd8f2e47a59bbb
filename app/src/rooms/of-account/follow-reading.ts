import { type Clock, pause, type Seconds } from '../../../../lib/flow/clock.ts';
import type { RoomKeys } from '../../../../lib/room/room-keys.ts';
import type { LateMessage } from '../../records/late-messages.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import { markReadHere, markRoomRead, noteLateMessages } from '../../records/saved-rooms.ts';
import type { PersonStore } from '../../records/stores.ts';
import { type LateArrivalNeeds, type LateArrivals, noticeLateArrivals } from './late-arrivals.ts';
import { lateIn, positionsOf, type ReadPositions } from './read-position-record.ts';
import type { ReadPositionSync } from './read-positions.ts';

/** A room that is open or watched in this window. */
export type LookedInto = {
  readonly keys: RoomKeys;
  /** The key by which the person is in the room. */
  readonly participant: string;
  readonly endsAt?: Seconds | undefined;
  /** The room's own conversation. Null for a quiet room that is only watched: its messages never were on relays. */
  readonly chat: LateArrivalNeeds['chat'] | null;
  readonly isQuiet?: boolean | undefined;
};

/** Knows what a person has read in their rooms, here and on their other devices. */
export interface Reading {
  /** Follows a room, until the end that this gives. */
  follow(room: LookedInto): () => void;
  /** Notes the newest message that the person saw, by the second in which it was sent, with the ids of that second. */
  read(roomId: string, at: Seconds, ids: readonly string[]): void;
  /** Notes that the person saw these late messages. */
  saw(roomId: string, late: readonly LateMessage[]): void;
  /** Connects with the account's other devices, which tell each other what was read. Null ends that. */
  connect(sync: { readonly account: string; readonly reads: ReadPositionSync } | null): void;
  heard(roomId: string, positions: ReadPositions): void;
}

export type ReadingNeeds = {
  readonly clock: Clock;
  /** The records in which the list has the room. */
  recordsOf(roomId: string): PersonStore;
  /** Resolves when what has arrived is written, with false when the disk does not take it. */
  kept(): Promise<boolean>;
  /** Called when there is other news than what the person has just read. */
  changed(): void;
};

/**
 * How long a room is followed after its end: when it is opened or closed, it goes from its watch to the person in it, or back.
 */
const CHANGE_HANDS_MS = 10_000;

export function createReading({ clock, recordsOf, kept, changed }: ReadingNeeds): Reading {
  const open = new Map<LookedInto, LateArrivals | null>();
  let sync: Parameters<Reading['connect']>[0] = null;

  const load = (roomId: string) => loadSavedRoom(recordsOf(roomId), roomId);
  const isOpen = (roomId: string) => [...open.keys()].some(({ keys }) => keys.roomId === roomId);

  function tell(roomId: string): void {
    const saved = load(roomId);
    if (saved) sync?.reads.note(roomId, positionsOf(saved));
  }

  function note(roomId: string, late: readonly LateMessage[]): void {
    if (late.length === 0 || !noteLateMessages(recordsOf(roomId), roomId, late)) return;
    tell(roomId);
    changed();
  }

  function answer(roomId: string): void {
    for (const [{ keys }, late] of open) if (keys.roomId === roomId) late?.answer();
  }

  function share({ keys, participant, endsAt, chat, isQuiet }: LookedInto): void {
    const saved = load(keys.roomId);
    if (!saved || participant !== sync?.account) return;
    // a record that is sent whenever the person has read something would tell relays when words have come, and to whom
    if (isQuiet || !chat) sync.reads.withdraw(keys.roomId);
    else sync.reads.follow(keys, positionsOf(saved), endsAt);
  }

  async function stopSharing(roomId: string): Promise<void> {
    const reads = sync?.reads;
    await reads?.settle();
    // to ask for the mark anew, this device would have to ask the signer, too
    await pause(clock, CHANGE_HANDS_MS);
    if (!isOpen(roomId)) reads?.forget(roomId);
  }

  return {
    follow(room) {
      const { chat, participant, keys } = room;
      const { roomId } = keys;
      const noticing = {
        clock,
        participant,
        load: () => load(roomId),
        found: (found: readonly LateMessage[]) => note(roomId, found),
      };
      const late = chat && noticeLateArrivals({ chat, ...noticing });
      open.set(room, late);
      share(room);
      return () => {
        open.delete(room);
        late?.close();
        void stopSharing(roomId);
      };
    },
    read(roomId, at, ids) {
      const records = recordsOf(roomId);
      const from = load(roomId)?.readAt ?? 0;
      if (!markRoomRead(records, roomId, at, ids)) return;
      tell(roomId);
      // a program that ends before the messages are kept gets them once more, and must not take them for new
      kept()
        .then((isKept) => isKept && markReadHere(records, roomId, from, at))
        .catch((error) => console.warn('How far a room was read could not be noted:', error));
    },
    saw: (roomId, late) =>
      note(
        roomId,
        late.map((each) => ({ ...each, isRead: true })),
      ),
    connect(next) {
      sync = next;
      for (const room of open.keys()) share(room);
    },
    heard(roomId, positions) {
      const records = recordsOf(roomId);
      markRoomRead(records, roomId, positions.get('')?.at ?? 0);
      noteLateMessages(records, roomId, lateIn(positions, load(roomId) ?? {}));
      changed();
      answer(roomId);
    },
  };
}
