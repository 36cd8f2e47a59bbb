import { createEncoder, toUint8Array, writeUint8, writeVarString, writeVarUint } from 'lib0/encoding';
import { expect, test } from 'vitest';
import * as Y from 'yjs';
import { systemClock } from '../../flow/clock.ts';
import { openBoardDocument } from './board-document.ts';
import { createBoardReader } from './read-board.ts';
import { roomBoardSeed } from './room-seed.ts';
import { checkUpdateShape } from './update-shape.ts';

const MALLORY = 7;

/** Maps in the library's own encoding, each inside the one before. The library itself would not write so many. */
function nestMaps(names: readonly string[]): Uint8Array {
  const encoder = createEncoder();
  for (const number of [1, names.length, MALLORY, 0]) writeVarUint(encoder, number);
  for (const [clock, name] of names.entries()) {
    const [isEntry, isType, ofMaps] = [0b10_0000, 7, 1];
    writeUint8(encoder, isEntry | isType);
    writeVarUint(encoder, clock === 0 ? 1 : 0);
    if (clock === 0) writeVarString(encoder, 'records');
    else for (const number of [MALLORY, clock - 1]) writeVarUint(encoder, number);
    writeVarString(encoder, name);
    writeVarUint(encoder, ofMaps);
  }
  writeVarUint(encoder, 0);
  return toUint8Array(encoder);
}

test('a card on a room’s board in which a member has put thousands of maps into each other can be drawn, removed and sent to newcomers', () => {
  const update = nestMaps(['card', 'attachments', ...Array.from({ length: 50_000 }, () => 'x')]);
  expect(checkUpdateShape(update)).toMatchObject({ ok: true });
  const doc = new Y.Doc();
  for (const each of [roomBoardSeed(), update]) Y.applyUpdate(doc, each);
  const board = openBoardDocument(systemClock, doc);
  expect(createBoardReader()(board).records).toMatchObject([{ id: 'card', attachments: [] }]);
  doc.getMap('records').set('card', false);
  const newcomers = new Y.Doc();
  for (const each of [update, Y.encodeStateAsUpdate(doc)]) Y.applyUpdate(newcomers, each);
  expect(newcomers.getMap('records').toJSON()).toEqual({ card: false });
  expect(Y.encodeStateVector(newcomers)).toEqual(Y.encodeStateVector(doc));
});
