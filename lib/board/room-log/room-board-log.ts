import * as Y from 'yjs';
import { createListeners } from '../../flow/listeners.ts';
import type { RoomChannel } from '../../session/room-channel.ts';
import type { LargeRecords } from '../../storage/large-records.ts';
import { LONGEST_UNSEEN_TEXT } from '../document/overlong-texts.ts';
import { isClientOf } from '../encoding/person-client-id.ts';
import { applyTogether, inParts, isBoardChange } from './board-change.ts';
import { openDeviceCopy } from './device-copy.ts';
import { LARGEST_CHANGE, withoutRemovals } from './in-pieces.ts';
import { createIncoming, type IncomingChange } from './incoming.ts';
import { createIntake } from './intake.ts';
import { createMender, MENDED, type MenderNeeds } from './mender.ts';
import { createBoardDoc, createNewcomersCopy } from './newcomers-copy.ts';
import { createOutgoing } from './outgoing.ts';
import { createRounds, createYielding } from './patience.ts';
import { findReplacedWords, type ReplacedWord, writeAgain } from './replaced-words.ts';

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

export type RoomBoardNeeds = MenderNeeds & {
  readonly channel: RoomChannel;
  readonly records: Pick<LargeRecords, 'all' | 'write'>;
  /** From 0 to below 1. */
  random(): number;
};

/** The most changes that a newcomer to the room has to read one by one. */
const MOST_CHANGES = 100;
/** A random pause before a device mends a gap: of all that notice the same one, the first mends it. */
const SETTLE_MS = { least: 1500, most: 6000 };

const FROM_ROOM = 'room';
const NOT_IN_STEP = 'The board could not be brought into step with the room';

export async function openRoomBoardLog(needs: RoomBoardNeeds): Promise<RoomBoardLog> {
  const { channel, self, keepsRoom, records, random } = needs;
  const { clock, voice } = channel;
  if (!voice) throw new Error('This room is only watched');
  const mender = createMender({ self, keepsRoom });
  const doc = createBoardDoc();
  const intake = createIntake(doc, FROM_ROOM);
  const rounds = createRounds(clock);
  const yielding = createYielding(clock);
  const updates = createListeners<[update: Uint8Array, origin: object | null]>('room board');
  const statuses = createListeners('room board');
  let room = createNewcomersCopy();
  let isInStep = false;
  /** What others have sent may hide texts, or stand in the place of other words. */
  let isUnchecked = true;
  let isUnsure = false;
  let isClosed = false;
  let settling: (() => void) | null = null;

  const state = () => Y.encodeStateAsUpdate(doc);
  const status = (): RoomBoardStatus => ({
    ready: incoming.isCaughtUp,
    pending: !isInStep || !outgoing.isIdle,
    isKept: copy.isKept,
    error: outgoing.error ?? (isUnsure || rounds.areOver ? NOT_IN_STEP : copy.error),
  });
  let told = '';
  /** Tells of a new status. Listeners draw the whole board again. */
  function tellStatus(): void {
    const now = JSON.stringify(status());
    if (now === told || isClosed) return;
    told = now;
    statuses.tell();
  }

  const copy = await openDeviceCopy({
    records,
    clock,
    whole: state,
    waiting: intake.waiting,
    onChange: () => tellStatus(),
  });
  for (const update of copy.updates) intake.take(withoutRemovals(update));
  doc.on('update', (update: Uint8Array, origin: unknown) => {
    copy.keep(update);
    updates.tell(update, typeof origin === 'string' ? null : (origin as object));
    if (origin === MENDED) outgoing.fill('update', update);
  });

  /** Words of this person that may be missing on a card that was written anew. */
  const replaced: ReplacedWord[] = [];
  doc.on('afterTransaction', (transaction: Y.Transaction) => {
    if (transaction.origin !== FROM_ROOM) return;
    replaced.push(...findReplacedWords(transaction, ({ client }) => isClientOf(self, client), room.has));
  });

  const incoming = createIncoming(channel, {
    onStored(changes) {
      const sound: IncomingChange[] = [];
      room.together(changes, (change) => {
        if (tryOut(change) !== 'broken') sound.push(change);
      });
      take(sound);
      compare();
    },
    onChange(change) {
      const found = tryOut(change);
      if (found !== 'broken') take([change]);
      if (change.kind === 'snapshot' && !room.lacks(doc)) outgoing.spare();
      const isFresh = rounds.forgetOld();
      if (found === 'missed' || isUnchecked || isFresh) compare();
    },
    onPiece() {
      if (incoming.isCaughtUp) yielding.heardPiece();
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

  /** Reads a change where it can do no harm. `missed`: newcomers will not find it. */
  function tryOut({ isCurrent, ...change }: IncomingChange) {
    const found = isCurrent ? room.add(change) : 'missed';
    isUnchecked ||= isUnsure || room.isDoubtful || change.bytes.length > LONGEST_UNSEEN_TEXT;
    return found;
  }

  function take(changes: readonly IncomingChange[]): void {
    for (const part of inParts(changes)) applyTogether(doc, part, () => part.forEach(takeOne), FROM_ROOM);
    // replaced words find their new place only once all is there
    if (replaced.length > 0) doc.transact(() => writeAgain(doc, replaced.splice(0)), MENDED);
  }

  function takeOne({ bytes }: IncomingChange): void {
    try {
      intake.take(bytes);
    } catch (error) {
      console.warn('An old change of the room’s board was left out:', error);
    }
  }

  /** Looks whether a newcomer would find all of the board. */
  function compare(): void {
    if (isClosed) return;
    if (incoming.isCaughtUp && outgoing.isIdle) {
      isInStep = !room.lacks(doc);
      if (isInStep) yielding.end();
      const isDone = isInStep && !isUnchecked;
      if (isDone) rounds.forget();
      if (isDone ? isTooLong() : !rounds.areOver) settleSoon();
      else stopSettling();
    }
    tellStatus();
  }

  const isTooLong = () => room.length >= MOST_CHANGES;

  /** Further changes do not put it off, or a member who goes on sending could keep anything from being mended. */
  function settleSoon(): void {
    settling ??= clock.later(settle, SETTLE_MS.least + random() * (SETTLE_MS.most - SETTLE_MS.least));
  }

  function stopSettling(): void {
    settling?.();
    settling = null;
  }

  function settle(): void {
    settling = null;
    // it compares when that has left
    if (!outgoing.isIdle) return;
    if (isUnchecked && mender.emptyHiddenTexts(doc)) return;
    if (isUnchecked && !room.lacks(doc)) {
      rounds.add();
      const found = mender.mendWords(doc, room.read());
      isUnsure = found === 'unsure';
      // once more, to see whether it has helped
      isUnchecked = found === 'mended';
      compare();
    } else if (yielding.isDue()) settleSoon();
    else {
      rounds.add();
      const waiting = intake.waiting();
      if (room.hasWhole && !isTooLong()) outgoing.fill('update', room.difference(doc));
      else outgoing.fill('snapshot', ...(waiting ? [waiting] : []), state());
    }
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
    isUnchecked = true;
    rounds.forget();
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
      intake.take(update, origin);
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
