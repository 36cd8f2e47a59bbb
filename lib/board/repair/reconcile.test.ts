import { expect, test } from 'vitest';
import { nowSeconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { addColumn as addBoardColumn } from '../document/columns.ts';
import { createOther, createReceiving } from '../receive/receive-fixture.ts';
import { A, addColumn, B, createSending } from '../send/send-fixture.ts';
import { countingBytes, NOW } from '../wire/wire-fixture.ts';
import { reconcilePeerSnapshot } from './reconcile.ts';
import { createRepairing, snapshotOf } from './repair-fixture.ts';
import { keepWaitingIntent, retryWaitingIntents } from './waiting.ts';

const setName = (name: string) => ({ type: 'setName', name }) as const;

test('the document is built anew, with all edits that count and those that only this device has', async () => {
  const ann = await createReceiving();
  const needs = await createRepairing(ann, ann.session);
  const ben = await createOther(5);
  await ann.receive(ben.write('a', 'known to all'));
  await ann.receive(ben.write('b', 'not in the snapshot'));
  await ann.session.dispatch(setName('Tea'));
  const carl = await createOther(6);
  carl.hear(...ben.board.edits);
  carl.write('c', 'never came here');
  const snapshot = await snapshotOf(...ben.board.edits.slice(0, 1), ...carl.board.edits);

  expect(await reconcilePeerSnapshot(needs, snapshot)).toEqual({ replayed: 1, waiting: 0, unrestored: 0 });
  const all = { a: 'known to all', b: 'not in the snapshot', c: 'never came here', name: 'Tea' };
  expect(await ann.meta()).toEqual(all);
  const { counters, outbox, updates } = await ann.rows(async (rows) => ({
    counters: await rows.get('counters'),
    outbox: await rows.outbox.all(),
    updates: await rows.all('docUpdates'),
  }));
  expect(outbox).toMatchObject([{ k: counters?.k, hi: 1, batchId: null }]);
  expect(counters).toMatchObject({ retiredBelowK: counters?.k, writerHold: null });
  expect(updates.filter(({ origin }) => origin === 'remote')).toEqual([]);

  // once more, and after a restart: nothing is made twice
  expect(await reconcilePeerSnapshot(needs, snapshot)).toEqual({ replayed: 1, waiting: 0, unrestored: 0 });
  await ann.session.dispatch(setName('Coffee'));
  await ann.session.close();
  const session = await ann.open();
  expect(session.snapshot().name).toBe('Coffee');
  await session.close();
});

test('a member writes while the board is built anew, and nothing of that is lost', async () => {
  const ann = await createReceiving();
  const needs = await createRepairing(ann, ann.session);
  const ben = await createOther(5);
  ben.write('a', 1);
  const rebuilt = reconcilePeerSnapshot(needs, await snapshotOf(...ben.board.edits));
  for (const name of ['Tea', 'Coffee', 'Cocoa']) {
    await ann.session.dispatch(setName(name));
    await ann.receive(ben.write(name, true));
  }
  await rebuilt;
  expect(await ann.meta()).toEqual({ a: 1, name: 'Cocoa', Tea: true, Coffee: true, Cocoa: true });
});

test('an edit that one relay has stays on its way to the others, once', async () => {
  const ann = await createSending([A, B]);
  const session = await ann.open();
  const needs = await createRepairing(ann, session);
  ann.relay(B).answer = () => 'unavailable';
  const before = ann.start(session);
  await addColumn(session, 'Sent');
  await ann.until(() => ann.relay(A).held.size === 1 && ann.relay(B).offered.length > 0);
  before.close();
  await ann.clock.pass(20_000);
  await addColumn(session, 'Not sent');
  const other = await createOther(5);
  other.write('a', 1);
  await reconcilePeerSnapshot(needs, await snapshotOf(...other.board.edits));
  expect(session.snapshot().columns.map(({ name }) => name)).toEqual(['Sent', 'Not sent']);

  ann.relay(B).answer = () => 'returned';
  ann.start(session);
  await ann.until(ann.isAllSent);
  for (const address of [A, B]) expect(ann.columnsOn(address)).toEqual(['Not sent', 'Sent']);
  expect(ann.relay(A).held.size).toBe(2);
});

test('a device finds its lost edits again, and keeps what it wrote in their place', async () => {
  const ann = await createReceiving();
  const needs = await createRepairing(ann, ann.session);
  const { k = 0 } = (await ann.rows((rows) => rows.get('counters'))) ?? {};
  const lost = await createOther(1, { deviceByte: 2, k });
  const events = [lost.write('a', 'lost'), lost.write('b', 'lost')];
  // a relay was slow, and the edit was signed for it once more in the same second
  events.push(...lost.sign(lost.board.edits[0] as Uint8Array, NOW, [k], countingBytes(1)));
  await ann.session.dispatch(setName('Tea'));
  for (const event of events) expect(await ann.receive(event)).toMatchObject({ reason: 'own-catch-up' });

  const ben = await createOther(5);
  ben.write('c', 1);
  const snapshot = await snapshotOf(...ben.board.edits);
  expect(await reconcilePeerSnapshot(needs, snapshot, { ownClock: true })).toMatchObject({ replayed: 1 });
  expect(await ann.meta()).toEqual({ a: 'lost', b: 'lost', c: 1, name: 'Tea' });
  expect(await ann.rows((rows) => rows.count('inbox'))).toBe(0);
  await expect(reconcilePeerSnapshot(needs, snapshot, { ownClock: true })).rejects.toThrow('fence');
});

test('an edit that builds on a missing one waits for it, and is made again then', async () => {
  const ann = await createReceiving();
  const needs = await createRepairing(ann, ann.session);
  const ben = await createOther(5);
  addBoardColumn(ben.board, 'To do', { id: 'todo' });
  const [event] = ben.sign(ben.board.edits.at(-1) as Uint8Array) as [NostrEvent];
  await ann.receive(event);
  await ann.session.dispatch({ type: 'renameColumn', id: 'todo', name: 'Later' });
  // nothing of it is left here, nor is it in the snapshot
  await ann.rows((rows) => rows.delete('signed', event.id));
  const carl = await createOther(6);
  carl.write('a', 1);
  const result = await reconcilePeerSnapshot(needs, await snapshotOf(...carl.board.edits));
  expect(result).toEqual({ replayed: 0, waiting: 1, unrestored: 0 });
  expect(ann.session.snapshot().columns).toEqual([]);

  expect(await retryWaitingIntents(needs)).toEqual({ count: 0, isAny: true });
  await ann.receive(event);
  expect(await retryWaitingIntents(needs)).toEqual({ count: 1, isAny: true });
  expect(ann.session.snapshot().columns).toMatchObject([{ name: 'Later' }]);
  expect(await retryWaitingIntents(needs)).toEqual({ count: 0, isAny: false });
});

test('a waiting edit is given up when nothing has come of its creator for a week', async () => {
  const ann = await createReceiving();
  const needs = await createRepairing(ann, ann.session);
  const ben = await createOther(5);
  await ann.receive(ben.write('a', 1));
  const wait = async () => {
    const intent = { source: { client: 1, clock: 0 }, path: ['columns', 'gone'], key: 'name' };
    const waiting = { creator: ben.member.device.slice(0, 16), known: new Map() };
    const value = { kind: 'any', value: 'Later' } as const;
    await ann.session.turn(['clients', 'replay'], (turn) =>
      keepWaitingIntent(turn, turn.doc, { ...waiting, intent: { ...intent, value } }, nowSeconds(ann.clock)),
    );
  };
  await wait();
  const DAY_MS = 24 * 60 * 60 * 1000;
  await ann.clock.pass(6 * DAY_MS);
  await ann.receive(ben.write('b', 1));
  expect(await retryWaitingIntents(needs)).toMatchObject({ isAny: true });
  await ann.clock.pass(7 * DAY_MS);
  await retryWaitingIntents(needs);
  expect(await ann.rows((rows) => rows.count('replay'))).toBe(1);
  await ann.clock.pass(1000);
  await retryWaitingIntents(needs);
  expect(await ann.rows((rows) => rows.count('replay'))).toBe(0);
});
