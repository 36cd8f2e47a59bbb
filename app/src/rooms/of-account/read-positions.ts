import { MOST_IN_REQUEST, tidyUpDeletion } from '../../../../lib/deletion/deletion-request.ts';
import { type Clock, nowSeconds, pause, type Seconds } from '../../../../lib/flow/clock.ts';
import { type NostrEvent, tagValue } from '../../../../lib/nostr/event.ts';
import { OtherEventError, signAsAccount } from '../../../../lib/nostr/sign-exactly.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';
import type { RoomKeys } from '../../../../lib/room/room-keys.ts';
import type { Signer } from '../../../../obrin-login/src/signer.ts';
import { isSignerRefusal } from '../../account/signer-refusal.ts';
import { createEventOpener } from './event-opener.ts';
import { followEvents } from './follow-events.ts';
import { knowsAll, noteHeld, type PositionOnRelays } from './position-on-relays.ts';
import {
  decodeReadPositions,
  isReadPosition,
  mergePositions,
  newReadPlace,
  READ_POSITION_KIND,
  READ_POSITION_LABEL,
  type ReadPositions,
  readPositionTags,
  readPositionText,
} from './read-position-record.ts';

/**
 * Keeps what a person has read equal on all their devices. Each room has a record on the account's relays, and only the account
 * can tell which room it is of.
 */
export interface ReadPositionSync {
  /**
   * Keeps a room's positions equal from now on. `positions` are those that this device knows. `endsAt` is the room's end, in
   * whole seconds.
   */
  follow(room: Pick<RoomKeys, 'roomId'>, positions: ReadPositions, endsAt?: Seconds): void;
  /** Keeps nothing of the room on relays from now on, and has deleted what they hold of it. */
  withdraw(roomId: string): void;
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
  /** Whether the account has forgotten the room, on any of its devices. */
  isForgotten(roomId: string): boolean;
  /** Called when the person has read further on another device. */
  onRemoteAhead(roomId: string, positions: ReadPositions): void;
};

type Room = PositionOnRelays & {
  readonly roomId: string;
  /** Whether this device has the room. Relays also hold records of others, which the account may have forgotten. */
  isFollowed: boolean;
  isWithdrawn: boolean;
  endsAt: Seconds | undefined;
  positions: ReadPositions;
  /** The second in which the latest record was written. */
  writtenAt: Seconds;
  /** Whether a relay has shown the record since relays were asked last. */
  isSeen: boolean;
  stopWaiting: (() => void) | null;
  publishing: Promise<void> | null;
  isAskedAgain: boolean;
};

/** How long to wait before relays are asked: rooms come several at a time, and each question brings the records of all. */
const ASK_AFTER_MS = 500;
/** How long to wait before a record is sent: a person who reads on changes it with every message. */
const PUBLISH_AFTER_MS = 4000;
const PUBLISH_AGAIN_MS = 60_000;
/**
 * How long to wait before records are deleted. One request for those of many rooms does not show which record has taken the place
 * of which.
 */
const DELETE_AFTER_MS = 60_000;
const SETTLE_MS = 2000;
/** How long to leave a signer alone that did not answer. The next rest is twice as long, until the person reads on. */
const SHORTEST_REST_MS = 60_000;
/** How long to leave the person alone who has said no in their signer, also while they read on. */
const REST_AFTER_NO_MS = 24 * 60 * 60 * 1000;
const CHANGED = 'The signer changed a read position, or is on another account.';

export function createReadPositionSync(needs: ReadPositionNeeds): ReadPositionSync {
  const { signer, transport, clock } = needs;
  const { pubkey, nip44 } = signer;
  const rooms = new Map<string, Room>();
  /** The events that this device has signed: the signer is not asked about them. */
  const signed = new Set<string>();
  let isClosed = false;
  let stopAsking: (() => void) | null = null;
  let stopDeleting: (() => void) | null = null;
  let stopListening = () => {};
  /** Relays have answered, so a room without a record may get one. */
  let isAnswered = false;
  /** They have sent all that they hold. */
  let isWhole = false;
  /** The signer opens nothing, so that no room's record is known. */
  let isRefused = false;
  let restMs = 0;
  let stopResting = () => {};
  /** The person has said no in their signer, which is asked for nothing until they have had their rest. */
  let isDenied = false;
  const opener = createEventOpener({
    decrypt: (content) => nip44.decrypt(pubkey, content),
    onOpened: take,
    onRefused(error) {
      isRefused = true;
      if (isSignerRefusal(error)) leaveAlone();
      else if (!isClosed) askAfter(Math.max(SHORTEST_REST_MS, restMs * 2));
    },
    onIdle: sendLost,
  });

  function roomOf(roomId: string): Room {
    const known = rooms.get(roomId);
    if (known) return known;
    const room: Room = {
      roomId,
      isFollowed: false,
      isWithdrawn: false,
      endsAt: undefined,
      positions: new Map(),
      place: null,
      held: null,
      surplus: new Map(),
      writtenAt: 0,
      isSeen: false,
      stopWaiting: null,
      publishing: null,
      isAskedAgain: false,
    };
    rooms.set(roomId, room);
    return room;
  }

  function askSoon(): void {
    stopAsking ??= clock.later(ask, ASK_AFTER_MS);
  }

  /** Lets the signer rest first. */
  function askAfter(milliseconds: number): void {
    restMs = milliseconds;
    stopResting();
    stopResting = clock.later(ask, milliseconds);
  }

  function leaveAlone(): void {
    if (isClosed) return;
    isDenied = true;
    // what relays send meanwhile stays unread
    isRefused = true;
    restMs = 0;
    stopResting();
    stopResting = clock.later(() => {
      isDenied = false;
      ask();
    }, REST_AFTER_NO_MS);
  }

  /** Has the signer write something. A relay that refuses it says nothing of the person. */
  async function write<T>(work: Promise<T>): Promise<T> {
    try {
      return await work;
    } catch (error) {
      if (isSignerRefusal(error)) leaveAlone();
      throw error;
    }
  }

  function ask(): void {
    stopAsking?.();
    stopAsking = null;
    if (isDenied) return;
    stopResting();
    const endPrevious = stopListening;
    isWhole = false;
    // no record that relays have sent is known yet
    if (isRefused) isAnswered = false;
    isRefused = false;
    opener.forgetFailures();
    for (const room of rooms.values()) room.isSeen = false;
    stopListening = followEvents({
      transport,
      filter: { kinds: [READ_POSITION_KIND], authors: [pubkey], '#l': [READ_POSITION_LABEL] },
      onEvent: receive,
      onAnswer(isAll) {
        isAnswered = true;
        isWhole ||= isAll;
        sendLost();
      },
    });
    endPrevious();
  }

  /** Sends records again that relays do not hold: they may never have had them, or have lost them. */
  function sendLost(): void {
    if (isClosed || !isWhole || opener.isBusy) return;
    for (const room of rooms.values()) {
      if (!room.isFollowed) continue;
      if (!room.isSeen) room.held = null;
      sendNews(room);
    }
  }

  function sendNews(room: Room): void {
    const hasRead = [...room.positions.values()].some(({ at }) => at > 0);
    if (hasRead && !room.isWithdrawn && !knowsAll(room, room.positions)) publishSoon(room);
  }

  function receive(event: NostrEvent): void {
    if (isClosed || !isReadPosition(event, pubkey)) return;
    const room = [...rooms.values()].find(({ held }) => held?.event.id === event.id);
    if (room) room.isSeen = true;
    else if (!isDenied && !signed.has(event.id)) opener.open(event);
  }

  function take(event: NostrEvent, text: string): void {
    const read = decodeReadPositions(text);
    if (!read || isClosed) return;
    const room = roomOf(read.roomId);
    const { merged, ahead } = mergePositions(room.positions, read.positions);
    room.positions = merged;
    if (!room.isFollowed) {
      room.endsAt ??= Number(tagValue(event, 'expiration')) || undefined;
      room.isWithdrawn ||= needs.isForgotten(room.roomId);
    }
    if (ahead && room.isFollowed) needs.onRemoteAhead(room.roomId, merged);
    stand(room, event, read.positions);
    // another device was quicker
    if (knowsAll(room, room.positions)) stopWaiting(room);
    else sendNews(room);
  }

  /** Notes that relays have this record. */
  function stand(room: Room, event: NostrEvent, positions: ReadPositions): void {
    if (room.isWithdrawn) room.surplus.set(event.id, event);
    else if (noteHeld(room, { event, positions })) {
      room.isSeen = true;
      room.writtenAt = Math.max(room.writtenAt, event.created_at);
    }
    if (room.surplus.size > 0) deleteSoon();
  }

  function stopWaiting(room: Room): void {
    room.stopWaiting?.();
    room.stopWaiting = null;
  }

  function publishSoon(room: Room): void {
    room.stopWaiting ??= clock.later(() => publishNow(room), PUBLISH_AFTER_MS);
  }

  function publishNow(room: Room): void {
    stopWaiting(room);
    if (isDenied) return;
    // a second record beside the room's own would stay there
    if (room.place === null && isRefused) return;
    // the room's record may still be on its way
    if (room.place === null && (!isAnswered || opener.isBusy)) {
      publishSoon(room);
      return;
    }
    room.isAskedAgain = room.publishing !== null;
    room.publishing ??= publish(room)
      .catch((error) => {
        console.warn('A read position could not be sent:', error);
        // an extension on another account would ask the person again each minute
        if (error instanceof OtherEventError || isDenied) return;
        clock.later(() => !isClosed && sendNews(room), PUBLISH_AGAIN_MS);
      })
      .finally(() => {
        room.publishing = null;
        if (room.isAskedAgain && !isClosed) publishNow(room);
      });
  }

  async function publish(room: Room): Promise<void> {
    const { roomId, positions } = room;
    const content = await write(nip44.encrypt(pubkey, readPositionText(roomId, positions)));
    room.place ??= newReadPlace();
    const tags = readPositionTags(room.place, room.endsAt);
    // relays keep the later one, whatever the clock of the device that wrote the last
    const created_at = Math.max(nowSeconds(clock), room.writtenAt + 1);
    const asked = { kind: READ_POSITION_KIND, created_at, tags, content };
    const event = await write(signAsAccount(signer, asked, CHANGED));
    if (isClosed || room.isWithdrawn) return;
    signed.add(event.id);
    room.writtenAt = created_at;
    await transport.publish(event);
    stand(room, event, positions);
  }

  function deleteSoon(): void {
    stopDeleting ??= clock.later(() => void deleteSurplus(), DELETE_AFTER_MS);
  }

  /** Has records deleted that are of no use any more. What fails is tried again by the next start, which finds them again. */
  async function deleteSurplus(): Promise<void> {
    stopDeleting = null;
    if (isDenied) return;
    const ready = [...rooms.values()].filter((room) => room.isWithdrawn || knowsAll(room, room.positions));
    const events = ready
      .flatMap(({ surplus }) => [...surplus.values()])
      .sort((a, b) => (a.id < b.id ? -1 : 1))
      .slice(0, MOST_IN_REQUEST);
    if (events.length === 0) return;
    for (const { id } of events) for (const { surplus } of ready) surplus.delete(id);
    if (ready.some(({ surplus }) => surplus.size > 0)) deleteSoon();
    try {
      // without their addresses: the old form's would stay readable in the request
      const asked = { ...tidyUpDeletion(events, nowSeconds(clock)), content: '' };
      const request = await write(signAsAccount(signer, asked, CHANGED));
      if (!isClosed) await transport.publish(request);
    } catch (error) {
      console.warn('Old read positions could not be deleted:', error);
    }
  }

  return {
    follow({ roomId }, positions, endsAt) {
      const room = roomOf(roomId);
      const { merged, ahead } = mergePositions(positions, room.positions);
      room.positions = merged;
      if (room.isFollowed) return;
      Object.assign(room, { isFollowed: true, isWithdrawn: false, endsAt });
      // its record may have come before the room
      if (ahead) needs.onRemoteAhead(roomId, room.positions);
      askSoon();
    },
    withdraw(roomId) {
      const room = roomOf(roomId);
      if (room.isWithdrawn) return;
      stopWaiting(room);
      if (room.held) room.surplus.set(room.held.event.id, room.held.event);
      Object.assign(room, { isFollowed: false, isWithdrawn: true, held: null });
      if (room.surplus.size > 0) deleteSoon();
      askSoon();
    },
    note(roomId, positions) {
      const room = rooms.get(roomId);
      if (!room?.isFollowed) return;
      const { merged, ahead } = mergePositions(room.positions, positions);
      room.positions = merged;
      if (!ahead) return;
      publishSoon(room);
      if (isRefused && restMs > SHORTEST_REST_MS) askAfter(SHORTEST_REST_MS);
    },
    positions: (roomId) => rooms.get(roomId)?.positions ?? new Map(),
    forget(roomId) {
      const room = rooms.get(roomId);
      if (!room) return;
      stopWaiting(room);
      // what was not sent by now stays unsent
      Object.assign(room, { isFollowed: false, isAskedAgain: false, positions: room.held?.positions ?? new Map() });
    },
    async settle(timeoutMs = SETTLE_MS) {
      for (const room of rooms.values()) if (room.stopWaiting) publishNow(room);
      const all = Promise.all([...rooms.values()].map(({ publishing }) => publishing));
      await Promise.race([all, pause(clock, timeoutMs)]);
    },
    close() {
      isClosed = true;
      stopAsking?.();
      stopResting();
      stopDeleting?.();
      stopListening();
      for (const room of rooms.values()) stopWaiting(room);
      rooms.clear();
    },
  };
}
