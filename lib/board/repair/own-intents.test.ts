import { expect, test } from 'vitest';
import * as Y from 'yjs';
import { createDevices, exchange, type TestBoard } from '../document/board-fixture.ts';
import { createRecord, deleteRecord, updateRecordFields } from '../document/cards.ts';
import { checkUpdateShape } from '../document/update-shape.ts';
import type { ClockId } from '../store/received-rows.ts';
import { judgeIntentReplay, replayCreatorLookup } from './judge-intent.ts';
import { collectReplayIntents } from './own-intents.ts';
import { replayIntents } from './replay.ts';

const [ANN, BEN, ANN_ANEW] = [11, 22, 33];

type Rebuild = {
  /** Whether no device accepts this edit any more. */
  readonly isDead?: (id: ClockId) => boolean;
  readonly isReused?: (id: ClockId) => boolean;
};

/** Ann's board is built anew from what Ben has, and she goes on under another client id. */
function rebuild(ann: TestBoard, ben: TestBoard, { isDead = () => false, isReused = () => false }: Rebuild = {}) {
  const current = new Y.Doc();
  Y.applyUpdate(current, Y.encodeStateAsUpdate(ben.doc));
  current.clientID = ANN_ANEW;
  const edits = ann.edits.map((bytes) => ({ k: 0, clientId: ANN, bytes }));
  const { intents, unrestorable } = collectReplayIntents({ old: ann.doc, current, edits, isDead, isReused });
  const client = { boardId: '', madeEpochs: [], postedEpochs: [] };
  const clients = [
    { ...client, clientId: ANN, devicePrefix: 'ann' },
    { ...client, clientId: BEN, devicePrefix: 'ben' },
  ];
  const context = {
    wasKnown: (id: ClockId) => !isReused(id) && id.clock < Y.getState(ann.doc.store, id.client),
    isOwn: (client: number) => client === ANN || client === ANN_ANEW,
    creatorOf: replayCreatorLookup(ann.doc, clients),
  };
  const verdicts = intents.map((intent) => ({ intent, verdict: judgeIntentReplay(current, intent, context) }));
  const placed = verdicts.flatMap(({ intent, verdict }) =>
    verdict.status === 'apply' ? [{ intent, container: verdict.container }] : [],
  );
  const { runs, tooLarge } = replayIntents(current, placed);
  for (const { bytes } of runs) expect(checkUpdateShape(bytes)).toMatchObject({ ok: true });
  const kept = verdicts.map(({ intent: { path, key }, verdict }) => ({ at: [...path, key].join('.'), ...verdict }));
  return { doc: current, verdicts: kept, runs, tooLarge, unrestorable, board: current.getMap('records').toJSON() };
}

const card = (status = 'todo') => ({ id: 'card', status, title: 'Tea' });

function share(): readonly [TestBoard, TestBoard] {
  const [ann, ben] = createDevices(ANN, BEN) as [TestBoard, TestBoard];
  createRecord(ben, card());
  exchange([ann, ben]);
  return [ann, ben];
}

test('edits that only this device has are made again, once, and reach the others', () => {
  const [ann, ben] = share();
  updateRecordFields(ann, 'card', { title: 'Coffee' });
  updateRecordFields(ann, 'card', { title: 'Coffee and cake' });
  createRecord(ann, { id: 'new', status: 'todo', title: 'Milk', labels: ['cold'] });
  const { board, runs, unrestorable } = rebuild(ann, ben);
  expect(board).toEqual(ann.doc.getMap('records').toJSON());
  expect(unrestorable).toBe(0);
  expect(runs).toHaveLength(1);
  for (const { bytes } of runs) Y.applyUpdate(ben.doc, bytes);
  expect(ben.doc.getMap('records').toJSON()).toEqual(board);

  exchange([ann, ben]);
  expect(rebuild(ann, ben).runs).toEqual([]);
});

test('a newer value of another member stays, and the writer is told', () => {
  const [ann, ben] = share();
  updateRecordFields(ann, 'card', { title: 'Coffee', description: 'Black' });
  updateRecordFields(ben, 'card', { title: 'Cocoa' });
  const { board, verdicts } = rebuild(ann, ben);
  expect(board.card).toMatchObject({ title: 'Cocoa', description: 'Black' });
  const replaced = { recordId: 'card', field: 'title', mine: 'Coffee', theirs: 'Cocoa' };
  expect(verdicts).toContainEqual({
    at: 'records.card.title',
    status: 'drop',
    reason: 'edited-since',
    replaced,
  });
});

test('a replaced value comes back only when the edit that replaced it does not count', () => {
  const [ann, ben] = share();
  const before = createDevices(44)[0] as TestBoard;
  Y.applyUpdate(before.doc, Y.encodeStateAsUpdate(ben.doc));
  updateRecordFields(ann, 'card', { title: 'Coffee' });
  exchange([ann, ben]);
  const from = Y.getState(ben.doc.store, BEN);
  updateRecordFields(ben, 'card', { title: 'Cocoa' });
  exchange([ann, ben]);
  expect(rebuild(ann, before).board.card).toMatchObject({ title: 'Tea' });
  const isDead = ({ client, clock }: ClockId) => client === BEN && clock >= from;
  expect(rebuild(ann, before, { isDead }).board.card).toMatchObject({ title: 'Coffee' });

  // the card itself was removed by an edit that does not count
  deleteRecord(ben, 'card');
  exchange([ann, ben]);
  expect(rebuild(ann, before).board.card).toMatchObject({ title: 'Tea' });
  expect(rebuild(ann, before, { isDead }).board.card).toMatchObject({ title: 'Coffee' });
});

test('a replaced value comes back also when a member has written in its place who knew neither, and whose value never counted', () => {
  const [ann, ben] = share();
  const [carl, before] = createDevices(5, 44) as [TestBoard, TestBoard];
  for (const { doc } of [carl, before]) Y.applyUpdate(doc, Y.encodeStateAsUpdate(ben.doc));
  updateRecordFields(ann, 'card', { title: 'Coffee' });
  exchange([ann, ben]);
  const from = Y.getState(ben.doc.store, BEN);
  updateRecordFields(ben, 'card', { title: 'Cocoa' });
  updateRecordFields(carl, 'card', { title: 'Water' });
  exchange([ann, ben, carl]);
  expect(ann.doc.getMap('records').toJSON().card).toMatchObject({ title: 'Cocoa' });
  const isDead = ({ client, clock }: ClockId) => client === BEN && clock >= from;
  expect(rebuild(ann, before, { isDead }).board.card).toMatchObject({ title: 'Coffee' });
});

test('an edit on a deleted card is dropped, and one on a card that has not come yet waits', () => {
  const [ann, ben] = share();
  const [without] = createDevices(44) as [TestBoard];
  updateRecordFields(ann, 'card', { title: 'Coffee' });
  deleteRecord(ben, 'card');
  expect(rebuild(ann, ben).verdicts).toContainEqual({
    at: 'records.card.title',
    status: 'drop',
    reason: 'container-deleted',
  });
  expect(rebuild(ann, without).verdicts).toContainEqual({ at: 'records.card.title', status: 'wait', creator: 'ben' });
});

test('an edit under clocks that others know for another one is not taken for that', () => {
  const [ann, ben] = share();
  const [lost] = createDevices(ANN) as [TestBoard];
  Y.applyUpdate(lost.doc, Y.encodeStateAsUpdate(ben.doc));
  updateRecordFields(lost, 'card', { description: 'Black' });
  const from = Y.getState(ann.doc.store, ANN);
  updateRecordFields(ann, 'card', { title: 'Coffee' });
  const isReused = ({ client, clock }: ClockId) => client === ANN && clock >= from;
  expect(rebuild(ann, lost, { isReused }).board.card).toMatchObject({ title: 'Coffee', description: 'Black' });
});

test('many edits travel as several, and one that is too large for any is left out', () => {
  const [ann, ben] = share();
  for (let each = 0; each < 30; each++) updateRecordFields(ann, 'card', { description: 'x'.repeat(each) });
  for (let each = 0; each < 3; each++) createRecord(ann, { id: `${each}`, status: 'todo', title: 'x'.repeat(600_000) });
  createRecord(ann, { id: 'huge', status: 'todo', title: 'x'.repeat(1_441_000) });
  const { runs, tooLarge, board } = rebuild(ann, ben);
  expect(runs).toHaveLength(2);
  expect(runs[1]).toMatchObject({ clientId: ANN_ANEW, start: runs[0]?.end });
  expect(tooLarge.map(({ key }) => key)).toEqual(['huge']);
  expect(Object.keys(board).sort()).toEqual(['0', '1', '2', 'card']);
});
