import { expect, test } from 'vitest';
import * as Y from 'yjs';
import { fromHex } from '../../crypto/bytes.ts';
import { createDevices, createTestBoard } from '../document/board-fixture.ts';
import { createRecord, updateRecordFields } from '../document/cards.ts';
import { analyseRemoteUpdate } from './analyse.ts';
import { findFieldConflicts } from './replaced.ts';

const TEA = fromHex('010107002801046d657461046e616d6501770354656100');
const TEA_BOARD = fromHex('01010701a8070001770954656120626f61726400');

const analyse = (doc: Y.Doc, update: Uint8Array, voided: readonly [number, number][] = []) =>
  analyseRemoteUpdate(doc, update, new Map(voided), (bytes) => withUpdate(doc, bytes));

function withUpdate(doc: Y.Doc, update: Uint8Array): Y.Doc {
  const copy = new Y.Doc();
  Y.applyUpdate(copy, Y.encodeStateAsUpdate(doc));
  Y.applyUpdate(copy, update);
  return copy;
}

test('an edit waits for what it builds on, and is taken once', () => {
  const empty = new Y.Doc();
  expect(analyse(empty, TEA_BOARD)).toMatchObject({ status: 'waiting', missing: [{ client: 7, clock: 0 }] });

  const first = analyse(withUpdate(empty, TEA), TEA_BOARD);
  if (first.status !== 'ready') throw new Error(first.status);
  expect([...first.liveEnds]).toEqual([[7, 2]]);
  expect(first.candidate.getMap('meta').get('name')).toBe('Tea board');
  expect(analyse(first.candidate, TEA_BOARD)).toMatchObject({ status: 'ready', liveBytes: null });
});

test('an edit that builds on one that does not count is left out, with all that its writer did later', () => {
  const writer = createTestBoard(7);
  const other = createTestBoard(8);
  writer.doc.transact(() => {
    writer.meta.set('name', 'Tea');
    writer.meta.set('icon', 'cup');
  });
  Y.applyUpdate(other.doc, writer.edits[0] as Uint8Array);
  other.doc.transact(() => {
    other.meta.set('free', 1);
    other.meta.set('icon', 'pot');
    other.meta.set('later', 2);
  });
  const both = Y.mergeUpdates([...writer.edits, ...other.edits]);

  const result = analyse(new Y.Doc(), both, [[7, 1]]);
  if (result.status !== 'ready') throw new Error(result.status);
  expect(result.hadDead).toBe(true);
  expect(result.candidate.getMap('meta').toJSON()).toEqual({ name: 'Tea', free: 1 });
  expect([...result.voided]).toEqual([
    [7, 1],
    [8, 1],
  ]);
});

test('an edit of which only half would count is refused', () => {
  const doc = new Y.Doc();
  const threeClocks = fromHex('010107002101046d657461046e616d650300');
  expect(analyse(doc, threeClocks)).toMatchObject({ status: 'ready' });
  expect(analyse(doc, threeClocks, [[7, 1]])).toMatchObject({
    status: 'invalid',
    reason: expect.stringContaining('straddles'),
  });
});

test('maps that lie too deep in each other are refused, in one edit or in several', () => {
  const writer = createTestBoard(7);
  const nest = (map: Y.Map<unknown>, times: number): Y.Map<unknown> => {
    let inner = map;
    for (let depth = 0; depth < times; depth++) inner = inner.set('in', new Y.Map<unknown>()) as Y.Map<unknown>;
    return inner;
  };
  writer.doc.transact(() => nest(writer.meta, 5000));
  expect(analyse(new Y.Doc(), writer.edits[0] as Uint8Array)).toMatchObject({ status: 'invalid' });

  const slow = createTestBoard(8);
  const held = new Y.Doc();
  let map: Y.Map<unknown> = slow.meta;
  const results = Array.from({ length: 40 }, (_, index) => {
    map = nest(map, 1);
    const edit = slow.edits[index] as Uint8Array;
    const { status } = analyse(held, edit);
    if (status === 'ready') Y.applyUpdate(held, edit);
    return status;
  });
  expect(results.indexOf('invalid')).toBe(32);
  expect(results.slice(33)).toEqual(Array(7).fill('waiting'));
});

test('the writer is told which of their values another member has replaced without having seen them', () => {
  const [ann, ben] = createDevices(11, 12);
  if (!ann || !ben) throw new Error();
  const id = createRecord(ann, { status: 'todo', title: 'Milk' });
  Y.applyUpdate(ben.doc, ann.edits[0] as Uint8Array);
  const conflicts = (theirs: Y.Doc) => findFieldConflicts(ann.doc, theirs, (client) => client === 11);

  updateRecordFields(ben, id, { title: 'Oat milk' });
  const seen = withUpdate(ann.doc, ben.edits.at(-1) as Uint8Array);
  expect(seen.getMap('records').toJSON()).toMatchObject({ [id]: { title: 'Oat milk' } });
  expect(conflicts(seen)).toEqual([]);

  updateRecordFields(ann, id, { title: 'Soy milk' });
  expect(conflicts(withUpdate(ann.doc, ben.edits.at(-1) as Uint8Array))).toEqual([
    { recordId: id, field: 'title', mine: 'Soy milk', theirs: 'Oat milk' },
  ]);
});
