import { IDBFactory } from 'fake-indexeddb';
import { expect, test } from 'vitest';
import * as Y from 'yjs';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { type BoardDocument, openBoardDocument } from '../document/board-document.ts';
import { createBoardReader } from '../document/read-board.ts';
import { deriveClientId } from '../encoding/client-ids.ts';
import { openPlosketDatabase } from '../store/open-database.ts';
import { BOARD, NOW } from '../wire/wire-fixture.ts';
import { buildSeed, createLocalBoard, writeStarterBoard } from './seed.ts';
import { BOARD_TEMPLATES } from './templates.ts';

const device = 'cd'.repeat(32);
const createdAt = NOW * 1000;

const seed = (fill: (board: BoardDocument) => void) => buildSeed({ boardId: BOARD, device, createdAt, fill });

function boardOf(edits: readonly { readonly bytes: Uint8Array }[]) {
  const doc = new Y.Doc();
  for (const { bytes } of edits) Y.applyUpdate(doc, bytes);
  return createBoardReader()(openBoardDocument({ nowMs: () => 0 }, doc));
}

test('each template is one edit, with its cards in the first list', () => {
  for (const { id: template, cards } of BOARD_TEMPLATES) {
    const edits = seed((board) => writeStarterBoard(board, { boardId: BOARD, name: 'Tea', template }));
    expect(edits).toMatchObject([{ clientId: deriveClientId(BOARD, device, 0), start: 0 }]);
    const { name, columns, records, starterCardIds, views } = boardOf(edits);
    expect({ name, views }).toMatchObject({ name: 'Tea', views: [{ type: 'board', name: 'Board' }] });
    expect(columns.map((column) => [column.name, column.isDone])).toEqual([
      ['To do', false],
      ['Doing', false],
      ['Done', true],
    ]);
    const written = records.toSorted((a, b) => (a.order < b.order ? -1 : 1));
    expect(written.map(({ title, status }) => [title, status])).toEqual(
      cards.map(({ title }) => [title, columns[0]?.id]),
    );
    expect(starterCardIds).toHaveLength(3);
    expect(new Set(records.map((card) => card.updatedAt))).toEqual(new Set([createdAt]));
  }
  const unknown = () => seed((board) => writeStarterBoard(board, { boardId: BOARD, name: 'Tea', template: '' }));
  expect(unknown).toThrow('Unknown board template');
});

test('content that is too large for one edit follows in the next ones', () => {
  const text = 'x'.repeat(300_000);
  const edits = seed(({ meta }) => {
    for (let count = 0; count < 10; count++) meta.set(`text${count}`, text);
  });
  expect(edits.map(({ start, end }) => [start, end])).toEqual([
    [0, 4],
    [4, 8],
    [8, 10],
  ]);
  expect(() => seed(({ meta }) => void meta.set('text', text.repeat(5)))).toThrow('Edit too large to share');
});

test('a board on this device alone begins with the same lists, and only once', async () => {
  globalThis.indexedDB = new IDBFactory();
  const database = await openPlosketDatabase();
  const locks = { request: (_name: string, _options: object, work: () => unknown) => work() } as unknown as LockManager;
  const open = { boardId: BOARD, device, database, clock: createFakeClock(), locks };
  const board = await createLocalBoard(open, 'Tea');
  expect(board.snapshot()).toMatchObject({
    name: 'Tea',
    localOnly: true,
    columns: [{}, {}, {}],
    records: [{}, {}, {}],
  });
  await board.close();
  await expect(createLocalBoard(open, 'Tea')).rejects.toThrow('board already has durable updates');
});
