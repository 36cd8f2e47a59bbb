import { expect, test } from 'vitest';
import { expectWarning } from '../../../testing/expect-warning.ts';
import { A, createPeople } from '../join/people-fixture.ts';
import { requestKeeperChange } from './intent.ts';

/** Ann keeps a board, and Ben is on it. */
async function createBoard({ addPerson, until }: ReturnType<typeof createPeople>, { aheadMs = 0 } = {}) {
  const [ann, ben] = [await addPerson(), await addPerson(undefined, { aheadMs })];
  const boardId = await ann.make({ name: 'Tea' }, [A]);
  const draft = await ann.open(boardId);
  const link = await ann.share(draft);
  await draft.close();
  await ben.join(link);
  const [keeper, member] = [await ann.serve(boardId), await ben.serve(boardId)];
  await until(() => member.cards().length === 3);
  const counters = () => ann.rows(boardId, (rows) => rows.get('counters'));
  return { ann, ben, boardId, keeper, member, counters };
}

test('the keeper removes a member from a board', async () => {
  expectWarning('A board is signed on the page');
  expectWarning('boards: edits wait');
  const people = createPeople();
  const { until } = people;
  const { ben, keeper, member, counters } = await createBoard(people);
  const lists = ({ session }: typeof keeper) => session.snapshot().columns.map(({ name }) => name);
  await member.session.dispatch({ type: 'addColumn', name: 'By Ben' });
  await until(() => lists(keeper).includes('By Ben'));

  await requestKeeperChange(keeper.session, { kind: 'remove', people: [ben.pubkey] });
  keeper.served?.wake();
  await until(async () => (await counters())?.currentEpoch === 1);
  await keeper.session.dispatch({ type: 'addColumn', name: 'Without Ben' });
  await until(keeper.hasSent);
  expect(lists(keeper).slice(3)).toEqual(['By Ben', 'Without Ben']);
  expect(lists(member).slice(3)).toEqual(['By Ben']);
});

test('the keeper is asked anew when a change would leave out a member of whom they have not read', async () => {
  expectWarning('A board is signed on the page');
  const people = createPeople();
  const { ann, ben, boardId, keeper, member, counters } = await createBoard(people, { aheadMs: 600_000 });
  const kept = keeper.served?.kept;
  const wanted = { kind: 'replace-link' } as const;
  const plan = await kept?.review(wanted);
  if (!kept || !plan) throw new Error('Ann does not keep the board.');
  expect(plan.pendingFuture).toEqual([]);

  await member.addCard('From tomorrow');
  await people.until(() => ann.rows(boardId, async (rows) => (await rows.all('future')).length > 0));
  const again = await kept.change(wanted, plan);
  expect(again?.pendingFuture).toEqual([ben.pubkey]);
  expect((await counters())?.keeperRekeyHold ?? null).toBeNull();
  expect(await kept.change(wanted, again ?? plan)).toBeNull();
  await people.until(async () => (await counters())?.currentEpoch === 1);
});

test('the keeper reads which members have edits that were not taken', async () => {
  expectWarning('A board is signed on the page');
  const people = createPeople();
  const { ben, boardId, keeper, member } = await createBoard(people);
  await member.session.dispatch({ type: 'addColumn', name: 'By Ben' });
  await people.until(() => keeper.session.snapshot().columns.length === 4);
  const review = () => keeper.served?.kept?.review({ kind: 'replace-link' });
  expect(await review()).toMatchObject({ pendingWork: [], quarantined: [], rateDropped: [] });
  await keeper.session.turn(['blocked', 'receiverRates'], async ({ rows }) => {
    const window = Math.floor(people.clock.nowMs() / 600_000);
    const { device } = member.session;
    await rows.put('receiverRates', { boardId, device, window, count: 641, chargedIds: [] });
    for (const eventId of ['a', 'b', 'c']) await rows.put('blocked', { boardId, eventId, participant: ben.pubkey });
  });
  expect(await review()).toMatchObject({ quarantined: [ben.pubkey], rateDropped: [ben.pubkey] });
});
