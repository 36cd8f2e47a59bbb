import { describe, expect, test } from 'vitest';
import * as Y from 'yjs';
import { seededRandom } from '../../../testing/moody-relay.ts';
import { fromHex, toHex } from '../../crypto/bytes.ts';
import { messageOf } from '../../message-of.ts';
import type { BoardCommand } from '../commands.ts';
import { canonicalDigest } from '../encoding/canonical-json.ts';
import { canonicalStateVector } from '../encoding/state-vector.ts';
import { ANN, createDevices, createSeededBoard, type TestBoard } from './board-fixture.ts';
import { addActivity } from './card-details.ts';
import { runBoardCommand } from './run-command.ts';
import { entriesOf } from './shared-map.ts';
import { checkUpdateShape, stripDeleteSet } from './update-shape.ts';

const CLIENT = 6042504249390078;

test('an edit travels without its deletions, and tells where it stands', () => {
  const updates: string[] = [];
  const doc = new Y.Doc();
  doc.clientID = CLIENT;
  doc.on('update', (update) => updates.push(toHex(update)));
  for (const name of ['Tea', 'Tea board']) doc.getMap('meta').set('name', name);

  const structs = '0101fee7daba82f4dd0a01a8fee7daba82f4dd0a0001770954656120626f617264';
  const whole = `${structs}01fee7daba82f4dd0a010001`;
  const stripped = fromHex(`${structs}00`);
  expect(updates[1]).toBe(whole);
  expect(checkUpdateShape(fromHex(whole))).toEqual({ ok: false, reason: 'delete set is not empty' });
  expect(stripDeleteSet(fromHex(whole))).toEqual({ ok: true, stripped });
  expect(stripDeleteSet(stripped)).toEqual({ ok: true, stripped });
  expect(checkUpdateShape(stripped)).toEqual({ ok: true, ranges: new Map([[CLIENT, { start: 1, end: 2 }]]) });
});

test('deletions that are written otherwise than the library does are refused', () => {
  expect(stripDeleteSet(fromHex('00010701800001'))).toMatchObject({ reason: expect.stringContaining('non-canonical') });
  expect(stripDeleteSet(fromHex('0101'))).toMatchObject({ reason: expect.stringContaining('undecodable update') });
});

describe('refuses structs that no honest device writes', () => {
  test.each([
    ['none', '0000', 'update carries no structs'],
    ['cut short', '01010700', 'undecodable update: '],
    ['left out', '010107000a0100', 'update contains a Skip struct'],
    ['with a gap', '020107000005010706000300', 'client 7 has a gap or overlap at clock 6 (expected 5)'],
    ['in two sections', '020107000005010705000400', 'a client id has more than one section'],
    ['late', '01010781808008000100', 'clock 16777217 out of bounds (0..16777216)'],
    ['long', '01010700008180800800', 'struct length 16777217 out of bounds (0..16777216)'],
    ['with a late end', '01010701008080800800', 'clock 16777217 out of bounds (0..16777216)'],
    ['without length', '01010700000000', 'struct without length'],
    ['that follow themselves', '01010700880700017e00', 'struct builds on a later one'],
    ['that lie in themselves', '01010700280007000161017e00', 'struct builds on a later one'],
    ['with a big integer', '010107002801077265636f7264730161017a000000000000000500', 'struct holds what no board has'],
  ])('%s', (_what, hex, reason) => {
    expect(checkUpdateShape(fromHex(hex))).toEqual({ ok: false, reason: expect.stringContaining(reason) });
  });
});

const nested = (depth: number): unknown => (depth === 0 ? 1 : [nested(depth - 1)]);

test.each<[string, (doc: Y.Doc) => unknown, string | undefined]>([
  ['plain values', (doc) => doc.getMap('records').set('a', { b: ['é', 0.5, true, null], c: {} }), undefined],
  ['lists 32 deep', (doc) => doc.getMap('records').set('a', nested(32)), undefined],
  ['lists 33 deep', (doc) => doc.getMap('records').set('a', nested(33)), 'struct holds what no board has'],
  ['bytes', (doc) => doc.getMap('records').set('a', new Uint8Array(1)), 'struct holds what no board has'],
  ['no number', (doc) => doc.getMap('records').set('a', Number.NaN), 'struct holds what no board has'],
  ['a document', (doc) => doc.getMap('records').set('a', new Y.Doc()), 'struct holds what no board has'],
  ['a shared text', (doc) => doc.getMap('records').set('a', new Y.Text()), 'struct holds what no board has'],
  ['another map', (doc) => doc.getMap('cards').set('a', 1), 'struct lies outside the board'],
  ['a list', (doc) => doc.getArray('records').insert(0, [1]), 'struct is no entry of a map'],
])('a board holds maps and plain values: %s', (_what, change, reason) => {
  const doc = new Y.Doc();
  change(doc);
  expect(checkUpdateShape(Y.encodeStateAsUpdate(doc))).toMatchObject(reason ? { ok: false, reason } : { ok: true });
});

const MAPS = ['meta', 'columns', 'labels', 'records', 'views'];

/** What a document holds, and how far it has come. */
const stateOf = (doc: Y.Doc) =>
  canonicalDigest(MAPS.map((name) => doc.getMap(name).toJSON())) + toHex(canonicalStateVector(doc));

/** Something that a person may do, to whatever is there. */
function randomCommand(board: TestBoard, below: (end: number) => number): BoardCommand {
  const one = (ids: readonly string[]) => ids[below(ids.length)] ?? 'gone';
  const [id, other, toColumn] = [one([...board.records.keys()]), one([...board.records.keys()]), one(['todo', 'done'])];
  const checklist = entriesOf(board.records)
    .find(([card]) => card === id)?.[1]
    .get('checklist');
  const itemId = one(entriesOf(checklist).map(([item]) => item));
  const text = `Tea ${below(99)} 😀`;
  const commands: readonly BoardCommand[] = [
    { type: 'createRecord', input: { status: toColumn, title: text, assignees: [ANN] } },
    { type: 'quickCreateRecord', input: { status: toColumn, title: text }, newLabels: [one(['Hot', 'Cold'])] },
    { type: 'updateRecordFields', id, patch: { title: text, dueDate: null, paper: 'pink' } },
    { type: 'moveRecord', id, toColumn, before: other, after: null },
    { type: 'moveRecord', id, toColumn, before: null, after: other },
    { type: below(2) ? 'archiveRecord' : 'restoreRecord', id },
    { type: below(2) ? 'addAssignee' : 'removeAssignee', id, pubkey: ANN },
    { type: 'checklistAdd', recordId: id, text },
    { type: below(2) ? 'checklistToggle' : 'checklistDelete', recordId: id, itemId },
    { type: 'addComment', recordId: id, authorPubkey: ANN, text },
    { type: 'setName', name: text },
    { type: 'reorderColumn', id: toColumn, before: null, after: one(['todo', 'done']) },
    { type: below(4) ? 'undo' : 'deleteRecord', id },
    { type: 'redo' },
  ];
  return commands[below(commands.length)] as BoardCommand;
}

/** Errors of commands on something that another member has removed, or moved the other way round. */
const OVERTAKEN = /^no such |must sort before/;

function act(board: TestBoard, below: (end: number) => number): void {
  const command = randomCommand(board, below);
  try {
    board.doc.transact(() => {
      const made = runBoardCommand(board, command);
      if (made && board.records.has(made)) addActivity(board, made, ANN, command.type);
    });
  } catch (error) {
    expect(messageOf(error)).toMatch(OVERTAKEN);
  }
}

/** A board that took the update, or why the library could not apply it. */
function take(state: Uint8Array, update: Uint8Array): string {
  const doc = new Y.Doc();
  Y.applyUpdate(doc, state);
  try {
    Y.applyUpdate(doc, update);
  } catch (error) {
    return `failed: ${messageOf(error)}`;
  }
  return stateOf(doc);
}

test.each([1, 2, 3, 4, 5, 6])(
  'edits of the board pass in any order, and damaged ones do the same everywhere (%i)',
  (seed) => {
    const random = seededRandom(seed);
    const below = (end: number) => Math.floor(random() * end);
    const boards = createDevices(11, 5, 8, 70);
    const [{ doc: first }, ...others] = boards as [TestBoard, ...TestBoard[]];
    const edits: Uint8Array[] = [];
    for (let step = 0; step < 300; step++) {
      const board = boards[below(4)] as TestBoard;
      act(board, below);
      edits.push(...board.edits.splice(0));
      const edit = edits[below(edits.length)];
      if (edit) Y.applyUpdate((boards[below(4)] as TestBoard).doc, edit);
    }
    const merged = Y.mergeUpdates(edits);
    expect(checkUpdateShape(merged)).toMatchObject({ ok: true });
    for (const { doc } of boards) Y.applyUpdate(doc, merged);
    for (const { doc } of others) expect(stateOf(doc)).toBe(stateOf(first));

    const open = Y.mergeUpdates([Y.encodeStateAsUpdate(createSeededBoard().doc), merged]);
    const loaded = Y.encodeStateAsUpdate(first);
    for (let step = 0; step < 400; step++) {
      const damaged = (edits[below(edits.length)] as Uint8Array).slice();
      for (let more = below(3); more >= 0; more--) damaged[below(damaged.length)] = below(256);
      if (checkUpdateShape(damaged).ok) expect(take(open, damaged)).toBe(take(loaded, damaged));
    }
  },
);
