import { expect, test } from 'vitest';
import { A, createPeople } from '../join/people-fixture.ts';
import { requestKeeperChange } from './intent.ts';

test('the keeper of a board takes somebody off it', async () => {
  const { addPerson, until } = createPeople();
  const [ann, ben] = [await addPerson(), await addPerson()];
  const boardId = await ann.make({ name: 'Tea' }, [A]);
  const draft = await ann.open(boardId);
  const link = await ann.share(draft);
  await draft.close();
  await ben.join(link);
  const [keeper, member] = [await ann.serve(boardId), await ben.serve(boardId)];
  await until(() => member.cards().length === 3);
  const lists = ({ session }: typeof keeper) => session.snapshot().columns.map(({ name }) => name);
  await member.session.dispatch({ type: 'addColumn', name: 'By Ben' });
  await until(() => lists(keeper).includes('By Ben'));

  await requestKeeperChange(keeper.session, { kind: 'remove', people: [ben.pubkey] });
  keeper.served?.wake();
  await until(async () => (await ann.rows(boardId, (rows) => rows.get('counters')))?.currentEpoch === 1);
  await keeper.session.dispatch({ type: 'addColumn', name: 'Without Ben' });
  await until(keeper.hasSent);
  expect(lists(keeper).slice(3)).toEqual(['By Ben', 'Without Ben']);
  expect(lists(member).slice(3)).toEqual(['By Ben']);
});
