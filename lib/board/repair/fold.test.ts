import { expect, test } from 'vitest';
import { createOther, createReceiving } from '../receive/receive-fixture.ts';
import { foldUnsentIds } from './fold.ts';

const ALL = Array.from({ length: 32 }, (_, index) => 1000 + index);

/** Ann's board, on which each restart after a crash has taken another client id. */
async function createUnsent(countedIds: readonly number[], restarts: number) {
  const ann = await createReceiving();
  const ben = await createOther(5);
  await ann.receive(ben.write('a', 'by Ben'));
  await ann.session.close();
  await ann.rows(async (rows) => {
    const counters = await rows.get('counters');
    if (counters) await rows.put('counters', { ...counters, countedIdsByEpoch: { 0: countedIds } });
  });
  let session = await ann.open({ steal: true });
  for (let each = 0; each < restarts; each++) {
    if (each > 0) session = await ann.open({ steal: true });
    await session.dispatch({ type: 'addColumn', name: `${each}`, options: { id: `${each}` } });
    await session.dispatch({ type: 'renameColumn', id: '0', name: `Column ${each}` });
    await session.dispatch({ type: 'setName', name: `Tea ${each}` });
  }
  const read = () =>
    ann.rows(async (rows) => ({ counters: await rows.get('counters'), outbox: await rows.outbox.all() }));
  return { ...ann, session, read, fold: () => foldUnsentIds({ session, clock: ann.clock }, ann.member.person) };
}

test('unsent edits under too many client ids are written anew under one, and the board stays as it is', async () => {
  const fits = await createUnsent(ALL.slice(0, 30), 2);
  expect(await fits.fold()).toBe(false);

  const { session, fold, read, open } = await createUnsent(ALL.slice(0, 30), 3);
  const { records, columns, name } = session.snapshot();
  const before = await read();
  expect(new Set(before.outbox.map(({ k }) => k)).size).toBe(3);
  expect(await fold()).toBe(true);
  expect(session.snapshot()).toMatchObject({ records, columns, name });
  const { counters, outbox } = await read();
  expect(outbox).toMatchObject([{ k: counters?.k, batchId: null }]);
  expect(counters?.k).toBe((before.counters?.k ?? 0) + 1);
  expect(await fold()).toBe(false);

  await session.dispatch({ type: 'setName', name: 'Coffee' });
  expect((await read()).outbox).toHaveLength(2);
  await session.close();
  const again = await open();
  expect(again.snapshot()).toMatchObject({ columns, name: 'Coffee' });
  await again.close();
});

test('with all ids used up, a device goes on under the last one, but only when it knows all that it wrote there', async () => {
  const ann = await createUnsent([], 1);
  const { counters } = await ann.read();
  const k = counters?.k ?? 0;
  await ann.session.close();
  await ann.rows(async (rows) => {
    if (!counters) return;
    const countedIdsByEpoch = { 0: [...ALL.slice(0, 31), k] };
    await rows.put('counters', { ...counters, countedIdsByEpoch, lastIdByEpoch: { 0: k } });
  });
  const session = await ann.open({ steal: true });
  expect(session.snapshot().holdReason).toBe('last-id-catchup');
  const fold = () => foldUnsentIds({ session, clock: ann.clock }, ann.member.person);

  const hi = await ann.rows((rows) => rows.get('hi', k));
  await ann.rows(async (rows) => hi && rows.put('hi', { ...hi, hi: hi.hi + 1 }));
  await expect(fold()).rejects.toThrow('last-id-catchup');
  await ann.rows(async (rows) => hi && rows.put('hi', hi));
  expect(await fold()).toBe(true);
  expect(session.snapshot().holdReason).toBeUndefined();
  await session.dispatch({ type: 'setName', name: 'Coffee' });
  expect((await ann.read()).outbox.at(-1)).toMatchObject({ k });
  await session.close();
});
