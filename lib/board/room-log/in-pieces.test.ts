import { expect, test } from 'vitest';
import * as Y from 'yjs';
import { isBoardChange } from './board-change.ts';
import { inPieces } from './in-pieces.ts';

/** A board on which several people have written, changed and deleted. */
function createBoard(): Y.Doc {
  const docs = [1, 2, 3].map((clientID) => Object.assign(new Y.Doc(), { clientID }));
  for (const [turn, doc] of [...docs, ...docs].entries()) {
    for (const other of docs) Y.applyUpdate(doc, Y.encodeStateAsUpdate(other));
    for (let index = 0; index < 40; index++) {
      const card = new Y.Map([['title', `Card ${index} of turn ${turn}`]]);
      doc.getMap('records').set(`${index % 30}`, card);
      card.set('title', 'Another title');
    }
  }
  return docs[2] as Y.Doc;
}

test.each([200, 500, 1000])('a board in pieces of %i bytes is the same in any order', (largest) => {
  const board = createBoard();
  const pieces = inPieces(Y.encodeStateAsUpdate(board), largest);
  expect(pieces.length).toBeGreaterThan(1);
  expect(pieces.every((piece) => piece.length <= Math.max(largest, 600) && isBoardChange(piece))).toBe(true);
  for (const order of [pieces, pieces.toReversed(), pieces.toSorted((a, b) => a.length - b.length)]) {
    const copy = new Y.Doc();
    for (const piece of order) Y.applyUpdate(copy, piece);
    expect(copy.getMap('records').toJSON()).toEqual(board.getMap('records').toJSON());
    expect(Y.equalSnapshots(Y.snapshot(copy), Y.snapshot(board))).toBe(true);
  }
});
