import * as Y from 'yjs';
import { roomBoardSeed } from '../document/room-seed.ts';
import { BOARD_MAPS } from '../document/update-shape.ts';
import type { BoardChange } from './board-change.ts';

/** A device that reads back to a whole board reads on for so long: its writer may have lacked others' edits. */
export const READ_BEHIND_SECONDS = 24 * 60 * 60;
/** Its pieces have several dates. */
const COUNTED_BEHIND_SECONDS = READ_BEHIND_SECONDS - 60 * 60;

/** The board as a newcomer to the room would find it now. */
export type NewcomersCopy = {
  /** `missed`: a newcomer does not read so far back. `broken`: the change cannot be applied. */
  add(change: BoardChange): 'read' | 'missed' | 'broken';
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
function isAhead(board: Y.Doc, copy: Y.Doc): boolean {
  const known = Y.decodeStateVector(Y.encodeStateVector(copy));
  return [...Y.decodeStateVector(Y.encodeStateVector(board))].some(
    ([client, clock]) => clock > (known.get(client) ?? 0),
  );
}

export function createNewcomersCopy(): NewcomersCopy {
  let doc = createBoardDoc();
  let changes: BoardChange[] = [];
  let wholeAt = Number.NEGATIVE_INFINITY;
  let length = 0;
  let isDoubtful = false;
  let lastAt = Number.NEGATIVE_INFINITY;
  let isInOrder = true;

  function build(from: readonly BoardChange[]): Y.Doc {
    const made = createBoardDoc();
    for (const { bytes } of inReadingOrder(from)) Y.applyUpdate(made, bytes);
    return made;
  }

  function beginWith(whole: BoardChange): void {
    wholeAt = whole.at;
    length = 0;
    const alone = build([whole]);
    changes = isAhead(doc, alone) ? changes.filter(({ at }) => at >= wholeAt - COUNTED_BEHIND_SECONDS) : [whole];
    doc = changes.length === 1 ? alone : build(changes);
  }

  const bringsAgain = ({ bytes }: BoardChange) =>
    [...Y.parseUpdateMeta(bytes).from].some(([client, clock]) => clock < Y.getState(doc.store, client));

  return {
    add(change) {
      if (change.at < wholeAt - COUNTED_BEHIND_SECONDS) return 'missed';
      try {
        const isRepeated = bringsAgain(change);
        isDoubtful ||= isRepeated;
        isInOrder &&= !isRepeated || change.at > lastAt;
        Y.applyUpdate(doc, change.bytes);
      } catch (error) {
        console.warn('A change of the room’s board was left out:', error);
        doc = build(changes);
        return 'broken';
      }
      changes.push(change);
      if (change.kind === 'snapshot' && change.at >= wholeAt) beginWith(change);
      else length++;
      lastAt = Math.max(lastAt, change.at);
      return 'read';
    },
    lacks: (board) => isAhead(board, doc),
    has: ({ client, clock }) => clock < Y.getState(doc.store, client),
    difference: (board) => Y.encodeStateAsUpdate(board, Y.encodeStateVector(doc)),
    get isDoubtful() {
      return isDoubtful;
    },
    read() {
      if (!isInOrder) doc = build(changes);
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
