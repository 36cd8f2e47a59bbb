import * as Y from 'yjs';
import { roomBoardSeed } from '../document/room-seed.ts';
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
  /** What it lacks. */
  difference(board: Y.Doc): Uint8Array;
  /** The number of changes that a newcomer has to read one by one. */
  readonly length: number;
  readonly hasWhole: boolean;
};

export function createBoardDoc(): Y.Doc {
  const doc = new Y.Doc();
  Y.applyUpdate(doc, roomBoardSeed());
  return doc;
}

const areSame = (a: Y.Doc, b: Y.Doc) => Y.equalSnapshots(Y.snapshot(a), Y.snapshot(b));

export function createNewcomersCopy(): NewcomersCopy {
  let doc = createBoardDoc();
  let changes: BoardChange[] = [];
  let wholeAt = Number.NEGATIVE_INFINITY;
  let length = 0;

  function build(from: readonly BoardChange[]): Y.Doc {
    const made = createBoardDoc();
    for (const { bytes } of from) Y.applyUpdate(made, bytes);
    return made;
  }

  function beginWith(whole: BoardChange): void {
    wholeAt = whole.at;
    length = 0;
    const alone = build([whole]);
    changes = areSame(alone, doc) ? [whole] : changes.filter(({ at }) => at >= wholeAt - COUNTED_BEHIND_SECONDS);
    doc = changes.length === 1 ? alone : build(changes);
  }

  return {
    add(change) {
      if (change.at < wholeAt - COUNTED_BEHIND_SECONDS) return 'missed';
      try {
        Y.applyUpdate(doc, change.bytes);
      } catch (error) {
        console.warn('A change of the room’s board was left out:', error);
        doc = build(changes);
        return 'broken';
      }
      changes.push(change);
      if (change.kind === 'snapshot' && change.at >= wholeAt) beginWith(change);
      else length++;
      return 'read';
    },
    lacks: (board) => !areSame(board, doc),
    difference: (board) => Y.encodeStateAsUpdate(board, Y.encodeStateVector(doc)),
    get length() {
      return length;
    },
    get hasWhole() {
      return wholeAt > Number.NEGATIVE_INFINITY;
    },
  };
}
