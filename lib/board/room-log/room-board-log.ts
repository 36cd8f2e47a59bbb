import * as Y from 'yjs';
import { createListeners } from '../../flow/listeners.ts';
import type { RoomChannel } from '../../session/room-channel.ts';
import type { LargeRecords } from '../../storage/large-records.ts';
import { isBoardChange } from './board-change.ts';
import { openDeviceCopy } from './device-copy.ts';
import { LARGEST_CHANGE } from './in-pieces.ts';
import { createIncoming, type IncomingChange } from './incoming.ts';
import { createBoardDoc, createNewcomersCopy } from './newcomers-copy.ts';
import { createOutgoing } from './outgoing.ts';

/** The one board of a room. Each device there has all of it, and one that notices a gap for newcomers sends the missing edits again. */
export type RoomBoardLog = {
  /** All that is known of the board, as one update. */
  state(): Uint8Array;
  status(): RoomBoardStatus;
  /** Keeps a change and sends it. Throws the sentence to show when it does not take it. */
  apply(update: Uint8Array, origin: object): void;
  /** Told of each change, and who handed it in; null for those of others in the room. */
  onUpdate(listener: (update: Uint8Array, origin: object | null) => void): () => void;
  onStatus(listener: () => void): () => void;
  /** Resolves when this device has kept everything. */
  close(): Promise<void>;
};

export type RoomBoardStatus = {
  /** What relays hold has been read. */
  readonly ready: boolean;
  /** The room lacks something that this device has. */
  readonly pending: boolean;
  /** This device has written down what it knows. Else the latest changes end with the window, unless the room has them. */
  readonly isKept: boolean;
  readonly error: string | null;
};

export type RoomBoardNeeds = {
  readonly channel: RoomChannel;
  readonly records: Pick<LargeRecords, 'all' | 'write'>;
  /** From 0 to below 1. */
  random(): number;
};

/** The most changes that a newcomer to the room has to read one by one. */
const MOST_CHANGES = 100;
/** A random pause before a device mends a gap: of all that notice the same one, the first mends it. */
const SETTLE_MS = { least: 1500, most: 6000 };
/** What does not help the second time will not help the next. */
const MOST_ROUNDS = 8;

const FROM_ROOM = 'room';
const FROM_DEVICE = 'device';
const NOT_IN_STEP = 'The board could not be brought into step with the room';

export async function openRoomBoardLog({ channel, records, random }: RoomBoardNeeds): Promise<RoomBoardLog> {
  const { clock, voice } = channel;
  if (!voice) throw new Error('This room is only watched');
  const doc = createBoardDoc();
  const updates = createListeners<[update: Uint8Array, origin: object | null]>('room board');
  const statuses = createListeners('room board');
  let room = createNewcomersCopy();
  let isInStep = false;
  let rounds = 0;
  let isClosed = false;
  let stopSettling = () => {};

  const state = () => Y.encodeStateAsUpdate(doc);
  const status = (): RoomBoardStatus => ({
    ready: incoming.isCaughtUp,
    pending: !isInStep || !outgoing.isIdle,
    isKept: copy.isKept,
    error: outgoing.error ?? (rounds >= MOST_ROUNDS ? NOT_IN_STEP : copy.error),
  });
  let told = '';
  /** Tells of a new status. Listeners draw the whole board again. */
  function tellStatus(): void {
    const now = JSON.stringify(status());
    if (now === told || isClosed) return;
    told = now;
    statuses.tell();
  }

  const copy = await openDeviceCopy({ records, clock, whole: state, onChange: () => tellStatus() });
  for (const update of copy.updates) Y.applyUpdate(doc, update, FROM_DEVICE);
  doc.on('update', (update: Uint8Array, origin: unknown) => {
    copy.keep(update);
    updates.tell(update, origin === FROM_ROOM ? null : (origin as object));
  });

  const incoming = createIncoming(channel, {
    onStored(changes) {
      // drawn and kept as one change
      doc.transact(() => changes.forEach(take), FROM_ROOM);
      compare();
    },
    onChange(change) {
      const isMissed = take(change);
      if (isMissed || change.kind === 'snapshot') compare();
    },
  });
  const outgoing = createOutgoing({
    channel,
    voice,
    random,
    onPiece: incoming.know,
    onSent: (change) => void room.add(change),
    onRest: compare,
  });

  /** Gives whether newcomers will not find it. */
  function take({ isCurrent, ...change }: IncomingChange): boolean {
    // first where it can do no harm
    const found = isCurrent ? room.add(change) : 'missed';
    try {
      if (found !== 'broken') Y.applyUpdate(doc, change.bytes, FROM_ROOM);
    } catch (error) {
      console.warn('An old change of the room’s board was left out:', error);
    }
    return found === 'missed';
  }

  /** Looks whether a newcomer would find all of the board. */
  function compare(): void {
    if (isClosed) return;
    stopSettling();
    if (incoming.isCaughtUp && outgoing.isIdle) {
      isInStep = !room.lacks(doc);
      if (isInStep) rounds = 0;
      if (isInStep ? isTooLong() : rounds < MOST_ROUNDS) {
        stopSettling = clock.later(settle, SETTLE_MS.least + random() * (SETTLE_MS.most - SETTLE_MS.least));
      }
    }
    tellStatus();
  }

  const isTooLong = () => room.length >= MOST_CHANGES;

  function settle(): void {
    rounds++;
    if (!room.hasWhole || isTooLong()) outgoing.fill('snapshot', state());
    else outgoing.fill('update', room.difference(doc));
  }

  let heard: string | null = null;
  /** Begins to read. Before the room's key is known to hold, edits may come from a removed member. */
  function follow(): void {
    const stream = channel.standing === 'current' ? channel.stream : null;
    if (stream === heard) return;
    heard = stream;
    begin();
  }
  function begin(): void {
    stopSettling();
    room = createNewcomersCopy();
    isInStep = false;
    rounds = 0;
    if (heard === null) incoming.stop();
    else {
      incoming.listen();
      outgoing.resume();
    }
    tellStatus();
  }

  const stopFollowing = channel.onChange(follow);
  // relays may have lost the board meanwhile
  const stopHearing = channel.transport.onConnection?.(() => {
    if (heard !== null && channel.transport.connected !== false) begin();
  });
  follow();

  return {
    state,
    status,
    apply(update, origin) {
      if (isClosed) throw new Error('This board is not open');
      if (update.length === 0 || update.length > LARGEST_CHANGE) {
        throw new Error('This change is too large for the board');
      }
      if (!isBoardChange(update)) throw new Error('This change is none of a board');
      Y.applyUpdate(doc, update, origin);
      outgoing.add(update);
      tellStatus();
    },
    onUpdate: updates.add,
    onStatus: statuses.add,
    async close() {
      if (isClosed) return;
      isClosed = true;
      stopFollowing();
      stopHearing?.();
      stopSettling();
      incoming.close();
      outgoing.close();
      updates.clear();
      statuses.clear();
      await copy.close();
    },
  };
}
