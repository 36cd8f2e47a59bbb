import { IDBFactory } from 'fake-indexeddb';
import { beforeEach, expect, test } from 'vitest';
import * as Y from 'yjs';
import { runAttempt } from '../../flow/attempt.ts';
import { createLife } from '../../flow/life.ts';
import { buildSeed } from '../create/seed.ts';
import { openBoardDocument } from '../document/board-document.ts';
import { createBoardReader } from '../document/read-board.ts';
import { checkUpdateShape } from '../document/update-shape.ts';
import { MAX_UPDATE_BYTES } from '../encoding/kinds.ts';
import { openAttachment } from '../files/seal.ts';
import { loadLocalIdentity } from '../keys/local-identity.ts';
import type { BoardPerson } from '../ports.ts';
import { openPlosketDatabase, type PlosketDatabase } from '../store/open-database.ts';
import { NOW } from '../wire/wire-fixture.ts';
import { type BundledFile, buildFileBundle } from './bundle.ts';
import type { PortableBoardExport } from './format.ts';
import { type ImportedBoard, importPortableBoard } from './import-board.ts';
import { discardPendingImport, readPendingImports } from './import-request.ts';
import { readImportedFiles, removeImportedFile } from './imported-files.ts';
import { cardWith, exportWith } from './portable-fixture.ts';

const ANN = 'a'.repeat(64);

let database: PlosketDatabase;
beforeEach(async () => {
  globalThis.indexedDB = new IDBFactory();
  database = await openPlosketDatabase();
});

/** A person whose boards are made by a few lines. */
function createImporter() {
  const person = { ...createLife(), pubkey: ANN } as unknown as BoardPerson;
  const lock = <T>(_name: string, work: () => Promise<T>) => work();
  const made = new Map<string, ReturnType<typeof buildSeed>>();
  let isCut = false;

  async function createBoard(_attempt: unknown, { boardId, fill, also }: ImportedBoard) {
    if (isCut) throw new Error('The program was closed.');
    const edits = buildSeed({ boardId, device: 'cd'.repeat(32), createdAt: NOW * 1000, fill });
    await database.write(['boards', ...also.stores], async (all) => {
      const rows = all.ofBoard(boardId);
      await rows.put('boards', { boardId, created: NOW, localOnly: true });
      await also.write(rows);
    });
    made.set(boardId, edits);
  }

  return {
    made,
    cut: (next: boolean) => {
      isCut = next;
    },
    import: (source: PortableBoardExport, assignedToMe: readonly string[] = [], files: readonly BundledFile[] = []) =>
      runAttempt(person, (attempt) =>
        importPortableBoard(attempt, { source, assignedToMe, files }, { person, database, lock, createBoard }),
      ) as Promise<string>,
    async pending() {
      const { pubkey: device } = await loadLocalIdentity(database, 'device');
      return readPendingImports(database, { person: ANN, device });
    },
    discard: (request: Awaited<ReturnType<typeof readPendingImports>>[number]) =>
      runAttempt(person, (attempt) => discardPendingImport(attempt, request, { database, lock })),
    read(boardId: string) {
      const doc = new Y.Doc();
      for (const { bytes } of made.get(boardId) ?? []) Y.applyUpdate(doc, bytes);
      return createBoardReader()(openBoardDocument({ nowMs: () => 0 }, doc));
    },
  };
}

test('what the members of an exported board said is under their names on the new board', async () => {
  const ann = 'f'.repeat(64);
  const said = (id: string, author: string) => ({ id, author, text: 'Soon', at: 1000, kind: 'comment' });
  const history = [said('1', ann), said('2', 'e'.repeat(64)), said('3', 'Maria (5f1a)')];
  const importer = createImporter();
  const board = importer.read(await importer.import(exportWith({ cards: [cardWith({ history, files: [] })] })));
  const authors = board.records[0]?.comments.map(({ text }) => /source author: (.*?);/.exec(text)?.[1]);
  expect(authors).toEqual([`Ann (${ann})`, 'e'.repeat(64), 'Maria (5f1a)', undefined]);
});

test('an export becomes a board of its own, whose history says where it is from', async () => {
  const ann = createImporter();
  const cards = [cardWith(), cardWith({ id: 'old', order: '0', assignees: ['ben'], archived: true, labels: [] })];
  const boardId = await ann.import(exportWith({ cards }), ['ann']);
  const { name, columns, labels, records } = ann.read(boardId);
  expect({ name, columns, labels }).toMatchObject({
    name: 'Tea',
    columns: [{ name: 'To do', archived: false }],
    labels: [{ name: 'Shopping', color: 'red', archived: true }],
  });
  const [old, card] = records.toSorted((a, b) => (a.order < b.order ? -1 : 1));
  expect(old).toMatchObject({ assignees: [], archived: true });
  expect(card).toMatchObject({
    title: 'Buy tea',
    description: 'Green',
    status: columns[0]?.id,
    assignees: [ANN],
    labels: [labels[0]?.id],
    dueDate: '2024-02-29',
    paper: 'blue',
    checklist: [{ text: 'Milk', done: true }],
    attachments: [],
  });
  expect(card?.comments.map(({ authorPubkey, text }) => [authorPubkey, text])).toEqual([
    [ANN, '[Imported comment; source author: ann; source timestamp: 1000]\nSoon'],
    [ANN, expect.stringMatching(/^\[Imported file metadata; .*\]\ntea\.png \(12 bytes, image\/png\)$/)],
    [
      ANN,
      '[Imported source card: tea/card; source created: 10; source updated: 20. Source history is not authenticated.]',
    ],
  ]);
  const ids = [columns, labels, records].flat().map(({ id }) => id);
  expect(ids).not.toContain('todo');
  expect(new Set(ids).size).toBe(4);
});

test('the same choice is one import, however often it is interrupted', async () => {
  const ann = createImporter();
  ann.cut(true);
  for (let tries = 0; tries < 2; tries++) await expect(ann.import(exportWith(), ['ann'])).rejects.toThrow('closed');
  const [request, ...more] = await ann.pending();
  expect(more).toEqual([]);
  ann.cut(false);
  const boardId = await ann.import(exportWith(), ['ann', 'ann']);
  expect(boardId).toBe(request?.boardId);
  expect(await ann.import(exportWith(), ['ann'])).toBe(boardId);
  expect(ann.made.size).toBe(1);
  expect(await ann.pending()).toEqual([]);

  expect(await ann.import(exportWith())).not.toBe(boardId);
  await expect(ann.import(exportWith(), ['ben'])).rejects.toThrow('Unknown imported assignee');
  if (request) await expect(ann.discard(request)).rejects.toThrow('This import already has a board.');
});

test('files that come along lie on this device alone, once, and go with an import that is given up', async () => {
  const ann = createImporter();
  const read = async () => new Blob(['twelve bytes']);
  const { source, files } = await buildFileBundle(exportWith(), read, new AbortController().signal);
  const listFiles = (boardId = '') => readImportedFiles(database, { person: ANN, boardId });
  ann.cut(true);
  for (let tries = 0; tries < 2; tries++) await expect(ann.import(source, [], files)).rejects.toThrow('closed');
  const [request] = await ann.pending();
  expect(await listFiles(request?.boardId)).toHaveLength(1);
  if (request) await ann.discard(request);
  expect(await listFiles(request?.boardId)).toEqual([]);

  ann.cut(false);
  const boardId = await ann.import(source, [], files);
  const [file] = await listFiles(boardId);
  if (!file) throw new Error('The file was not kept.');
  expect(file).toMatchObject({
    cardId: ann.read(boardId).records[0]?.id,
    file: { name: 'tea.png', type: 'image/png' },
  });
  expect(await (await openAttachment(file.envelope, file.file)).text()).toBe('twelve bytes');
  await removeImportedFile(database, file);
  // the same choice leads to the board as it is
  expect(await ann.import(source, [], files)).toBe(boardId);
  expect(await listFiles(boardId)).toEqual([]);
});

test('a device keeps 32 imports at most, and lets go of those that are given up', async () => {
  const ann = createImporter();
  ann.cut(true);
  const numbered = (exportedAt: number) => ann.import(exportWith({ exportedAt }));
  for (let count = 0; count < 32; count++) await expect(numbered(count)).rejects.toThrow('closed');
  await expect(numbered(32)).rejects.toThrow('Retained imports exceed');
  const [first] = await ann.pending();
  if (first) await ann.discard(first);
  await expect(numbered(32)).rejects.toThrow('closed');
  expect(await ann.pending()).toHaveLength(32);
});

test('a large board comes in several edits, each of which others take', async () => {
  const ann = createImporter();
  const history = Array.from({ length: 5 }, (_, index) => ({
    id: `word${index}`,
    author: 'ann',
    text: `${index}`.repeat(200),
    at: 1000,
    kind: 'comment',
  }));
  const cards = Array.from({ length: 600 }, (_, index) => cardWith({ id: `card${index}`, history, files: [] }));
  const boardId = await ann.import(exportWith({ cards }));
  const edits = ann.made.get(boardId) ?? [];
  expect(edits.length).toBeGreaterThan(1);
  for (const { bytes, clientId, start, end } of edits) {
    expect(bytes.length).toBeLessThanOrEqual(MAX_UPDATE_BYTES);
    expect(checkUpdateShape(bytes)).toEqual({ ok: true, ranges: new Map([[clientId, { start, end }]]) });
  }
  const { records } = ann.read(boardId);
  expect(records).toHaveLength(600);
  expect(new Set(records.map(({ comments }) => comments.map(({ text }) => text.at(-1)).join('')))).toEqual(
    new Set(['01234]']),
  );
});
