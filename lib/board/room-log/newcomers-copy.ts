import * as Y from 'yjs';
import { roomBoardSeed } from '../document/room-seed.ts';
import { BOARD_MAPS } from '../document/update-shape.ts';
import { applyTogether, type BoardChange, inParts } from './board-change.ts';
import { createIntake } from './intake.ts';

/** A device that reads back to a whole board reads on for so long: its writer may have lacked others' edits. */
export const READ_BEHIND_SECONDS = 24 * 60 * 60;
/** Its pieces have several dates. */
const COUNTED_BEHIND_SECONDS = READ_BEHIND_SECONDS - 60 * 60;
/** The copy is built anew only when something has been out of reach for so long. Until then, newcomers may still read it. */
const LEFT_OUT_AFTER_SECONDS = 30 * 60;

/** The board as a newcomer to the room would find it now. */
export type NewcomersCopy = {
  /** `missed`: a newcomer does not read so far back. `broken`: the change cannot be applied. */
  add(change: BoardChange): 'read' | 'missed' | 'broken';
  /** Hands on each of the changes. What is added meanwhile takes little longer than one, however large the board is. */
  together<Change extends BoardChange>(changes: readonly Change[], read: (change: Change) => void): void;
  lacks(board: Y.Doc): boolean;
  has(id: Y.ID): boolean;
  /** What it lacks. */
  difference(board: Y.Doc): Uint8Array;
  /** Whether a change has come that brought something again: a member may have sent other words in place of those that were there. */
  readonly isDoubtful: boolean;
  /** Gives the board, and takes the doubt away. */
  read(): Y.Doc;
  /** The number of changes that a newcomer has to read one by one. */
  readonly length: number;
  readonly hasWhole: boolean;
};

export function createBoardDoc(): Y.Doc {
  const doc = new Y.Doc();
  // transactions name a map only once it has been asked for
  for (const name of BOARD_MAPS) doc.getMap(name);
  Y.applyUpdate(doc, roomBoardSeed());
  return doc;
}

/** The order in which a device reads what relays have. Of two changes that write in the same place, the first one counts. */
export const inReadingOrder = <Change extends BoardChange>(changes: readonly Change[]): readonly Change[] =>
  changes.toSorted((a, b) => a.at - b.at || compareBytes(a.bytes, b.bytes));

/** So that all devices read changes of one second in the same order. */
function compareBytes(a: Uint8Array, b: Uint8Array): number {
  const first = a.findIndex((byte, index) => byte !== b[index]);
  return first < 0 ? a.length - b.length : (a[first] ?? 0) - (b[first] ?? -1);
}

/** Whether the board has come further than the copy. What was removed does not count: each device works that out by itself. */
function isAhead({ store }: Y.Doc, copy: Y.Doc): boolean {
  for (const client of store.clients.keys())
    if (Y.getState(store, client) > Y.getState(copy.store, client)) return true;
  return false;
}

export function createNewcomersCopy(): NewcomersCopy {
  let { doc, take } = build([]);
  let changes: BoardChange[] = [];
  let wholeAt = Number.NEGATIVE_INFINITY;
  let length = 0;
  let isDoubtful = false;
  let lastAt = Number.NEGATIVE_INFINITY;
  let isInOrder = true;

  function build(from: readonly BoardChange[]) {
    const made = createBoardDoc();
    const intake = createIntake(made);
    for (const part of inParts(inReadingOrder(from))) {
      applyTogether(made, part, () => {
        for (const { bytes } of part) intake.take(bytes);
      });
    }
    return { doc: made, take: intake.take };
  }

  function beginWith(whole: BoardChange): void {
    wholeAt = whole.at;
    length = 0;
    const alone = build([whole]);
    if (!isAhead(doc, alone.doc)) {
      changes = [whole];
      ({ doc, take } = alone);
      return;
    }
    // a member's own program may call any change a whole board, again and again
    const readFrom = wholeAt - COUNTED_BEHIND_SECONDS;
    if (!changes.some(({ at }) => at < readFrom - LEFT_OUT_AFTER_SECONDS)) return;
    changes = changes.filter(({ at }) => at >= readFrom);
    ({ doc, take } = build(changes));
  }

  const bringsAgain = ({ bytes }: BoardChange) =>
    [...Y.parseUpdateMeta(bytes).from].some(([client, clock]) => clock < Y.getState(doc.store, client));

  function readPart<Change extends BoardChange>(part: readonly Change[], read: (change: Change) => void): void {
    for (let next = 0; next < part.length; ) {
      const present = doc;
      const readOn = () => {
        while (doc === present && next < part.length) read(part[next++] as Change);
      };
      try {
        applyTogether(present, part, readOn);
      } catch (error) {
        if (doc === present) throw error; // else a change has broken the copy, and another one has taken its place
      }
    }
  }

  return {
    add(change) {
      if (change.at < wholeAt - COUNTED_BEHIND_SECONDS) return 'missed';
      try {
        const isRepeated = bringsAgain(change);
        isDoubtful ||= isRepeated;
        isInOrder &&= !isRepeated || change.at > lastAt;
        take(change.bytes);
      } catch (error) {
        console.warn('A change of the room’s board was left out:', error);
        ({ doc, take } = build(changes));
        return 'broken';
      }
      changes.push(change);
      if (change.kind === 'snapshot' && change.at >= wholeAt) beginWith(change);
      else length++;
      lastAt = Math.max(lastAt, change.at);
      return 'read';
    },
    together(all, read) {
      for (const part of inParts(all)) readPart(part, read);
    },
    lacks: (board) => isAhead(board, doc),
    has: ({ client, clock }) => clock < Y.getState(doc.store, client),
    difference: (board) => Y.encodeStateAsUpdate(board, Y.encodeStateVector(doc)),
    get isDoubtful() {
      return isDoubtful;
    },
    read() {
      if (!isInOrder) ({ doc, take } = build(changes));
      isInOrder = true;
      isDoubtful = false;
      return doc;
    },
    get length() {
      return length;
    },
    get hasWhole() {
      return wholeAt > Number.NEGATIVE_INFINITY;
    },
  };
}
