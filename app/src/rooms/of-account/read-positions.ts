import { type Clock, nowSeconds, pause, type Seconds } from '../../../../lib/flow/clock.ts';
import { isNewer, type NostrEvent, tagValue } from '../../../../lib/nostr/event.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';
import { capExpirationTag } from '../../../../lib/room/events/expiration.ts';
import type { RoomKeys } from '../../../../lib/room/room-keys.ts';
import type { Signer } from '../../../../obrin-login/src/signer.ts';
import { createEventOpener } from './event-opener.ts';
import {
  decodeReadPositions,
  isReadPosition,
  mergePositions,
  READ_POSITION_KIND,
  READ_POSITION_LABEL,
  type ReadPositions,
  readPositionId,
  readPositionText,
} from './read-position-record.ts';

/** Keeps what a person has read equal on all their devices. */
export interface ReadPositionSync {
  /**
   * Keeps a room's positions equal from now on. `positions` are those that this device knows. `endsAt` is the room's end, in
   * whole seconds.
   */
  follow(room: RoomKeys, positions: ReadPositions, endsAt?: Seconds): void;
  /** Tells the other devices that the person has read on here. */
  note(roomId: string, positions: ReadPositions): void;
  positions(roomId: string): ReadPositions;
  forget(roomId: string): void;
  /** Sends what still waits, and resolves when that is done or takes too long. */
  settle(timeoutMs?: number): Promise<void>;
  close(): void;
}

export type ReadPositionNeeds = {
  readonly signer: Pick<Signer, 'pubkey' | 'signEvent'> & Required<Pick<Signer, 'nip44'>>;
  readonly transport: Pick<Transport, 'publish' | 'subscribe'>;
  readonly clock: Clock;
  /** Called when the person has read further on another device. */
  onRemoteAhead(roomId: string, positions: ReadPositions): void;
};

type Followed = {
  readonly roomId: string;
  /** The id of the read position. */
  readonly id: string;
  readonly endsAt: number | undefined;
  positions: ReadPositions;
  /** The latest event of this room that was sent or read here. */
  latest: NostrEvent | null;
  /** Whether relays hold some mark of the room. */
  isKept: boolean;
  stopWaiting: (() => void) | null;
  publishing: Promise<void> | null;
  isAskedAgain: boolean;
};

/** How long to wait before relays are asked: rooms come several at a time, and each question brings the marks of all. */
const ASK_AFTER_MS = 500;
/** How long to wait before a mark is sent: a person who reads on moves it with every message. */
const PUBLISH_AFTER_MS = 4000;
const PUBLISH_AGAIN_MS = 60_000;
const ROOMS_IN_A_FILTER = 100;
const SETTLE_MS = 2000;

export function createReadPositionSync(needs: ReadPositionNeeds): ReadPositionSync {
  const { signer, transport, clock } = needs;
  const { pubkey, nip44 } = signer;
  const rooms = new Map<string, Followed>();
  let isClosed = false;
  let stopAsking: (() => void) | null = null;
  let unsubscribe = () => {};
  const opener = createEventOpener({
    decrypt: (content) => nip44.decrypt(pubkey, content),
    onOpened: take,
    onRefused() {},
    onIdle() {},
  });

  function askSoon(): void {
    stopAsking ??= clock.later(ask, ASK_AFTER_MS);
  }

  function ask(): void {
    stopAsking = null;
    const endPrevious = unsubscribe;
    unsubscribe = () => {};
    opener.forgetFailures();
    const asked = [...rooms.values()];
    for (const room of asked) room.isKept = false;
    const ids = asked.map(({ id }) => id);
    const filters = Array.from({ length: Math.ceil(ids.length / ROOMS_IN_A_FILTER) }, (_, index) => ({
      kinds: [READ_POSITION_KIND],
      authors: [pubkey],
      '#l': [READ_POSITION_LABEL],
      '#d': ids.slice(index * ROOMS_IN_A_FILTER, (index + 1) * ROOMS_IN_A_FILTER),
    }));
    if (filters.length > 0) {
      unsubscribe = transport.subscribe(filters, receive, (wholeSince) => wholeSince && sendLost(asked));
    }
    endPrevious();
  }

  const isFollowed = (room: Followed) => !isClosed && rooms.get(room.roomId) === room;

  /** Sends marks again that relays do not hold: they may never have had them, or have lost them. */
  function sendLost(asked: readonly Followed[]): void {
    for (const room of asked) {
      const hasRead = [...room.positions.values()].some(({ at }) => at > 0);
      if (isFollowed(room) && !room.isKept && hasRead) publishSoon(room);
    }
  }

  function roomOf(event: NostrEvent): Followed | undefined {
    const id = tagValue(event, 'd');
    return isReadPosition(event, pubkey) ? [...rooms.values()].find((each) => each.id === id) : undefined;
  }

  function receive(event: NostrEvent): void {
    const room = roomOf(event);
    if (!room) return;
    room.isKept = true;
    // the signer is not asked about what this device wrote itself
    if (event.id !== room.latest?.id) opener.open(event);
  }

  function take(event: NostrEvent, text: string): void {
    const room = roomOf(event);
    const remote = room && decodeReadPositions(text, room.roomId);
    if (!remote || !isFollowed(room)) return;
    const isLatest = !room.latest || isNewer(event, room.latest);
    if (isLatest) room.latest = event;
    const { merged, ahead } = mergePositions(room.positions, remote);
    room.positions = merged;
    if (ahead) needs.onRemoteAhead(room.roomId, merged);
    if (!isLatest) return;
    if (mergePositions(remote, room.positions).ahead) publishSoon(room);
    else stopWaiting(room); // another device was quicker
  }

  function stopWaiting(room: Followed): void {
    room.stopWaiting?.();
    room.stopWaiting = null;
  }

  function publishSoon(room: Followed): void {
    room.stopWaiting ??= clock.later(() => publishNow(room), PUBLISH_AFTER_MS);
  }

  function publishNow(room: Followed): void {
    stopWaiting(room);
    room.isAskedAgain = room.publishing !== null;
    room.publishing ??= publish(room)
      .catch((error) => {
        console.warn('A read position could not be sent:', error);
        const { latest } = room;
        clock.later(() => isFollowed(room) && room.latest === latest && publishNow(room), PUBLISH_AGAIN_MS);
      })
      .finally(() => {
        room.publishing = null;
        if (room.isAskedAgain && isFollowed(room)) publishNow(room);
      });
  }

  async function publish(room: Followed): Promise<void> {
    const content = await nip44.encrypt(pubkey, readPositionText(room.roomId, room.positions));
    const tags = capExpirationTag(
      [
        ['d', room.id],
        ['l', READ_POSITION_LABEL],
      ],
      room.endsAt,
    );
    // relays keep the later one, whatever the clock of the device that wrote the last
    const created_at = Math.max(nowSeconds(clock), (room.latest?.created_at ?? 0) + 1);
    const event = await signer.signEvent({ kind: READ_POSITION_KIND, created_at, tags, content });
    if (isClosed) return;
    room.latest = event;
    await transport.publish(event);
    room.isKept = true;
  }

  return {
    follow({ roomId, roomKey }, positions, endsAt) {
      const known = rooms.get(roomId);
      if (known) {
        known.positions = mergePositions(known.positions, positions).merged;
        return;
      }
      const fresh = { latest: null, isKept: false, stopWaiting: null, publishing: null, isAskedAgain: false };
      rooms.set(roomId, { ...fresh, roomId, id: readPositionId(roomKey), endsAt, positions });
      askSoon();
    },
    note(roomId, positions) {
      const room = rooms.get(roomId);
      if (!room) return;
      const { merged, ahead } = mergePositions(room.positions, positions);
      room.positions = merged;
      if (ahead) publishSoon(room);
    },
    positions: (roomId) => rooms.get(roomId)?.positions ?? new Map(),
    forget(roomId) {
      const room = rooms.get(roomId);
      if (!room) return;
      stopWaiting(room);
      rooms.delete(roomId);
      askSoon();
    },
    async settle(timeoutMs = SETTLE_MS) {
      for (const room of rooms.values()) if (room.stopWaiting) publishNow(room);
      const all = Promise.all([...rooms.values()].map(({ publishing }) => publishing));
      await Promise.race([all, pause(clock, timeoutMs)]);
    },
    close() {
      isClosed = true;
      stopAsking?.();
      unsubscribe();
      for (const room of rooms.values()) stopWaiting(room);
      rooms.clear();
    },
  };
}
