import { expect, type Mock, test, vi } from 'vitest';
import { A, createPeople } from '../../../lib/board/join/people-fixture.ts';
import { createLife } from '../../../lib/flow/life.ts';
import { expectWarning } from '../../../testing/expect-warning.ts';
import type { BoardOnScreen } from '../boards/board-on-screen.ts';
import { createPeopleModel } from './change-model.ts';

type People = ReturnType<typeof createPeople>;
type Person = Awaited<ReturnType<People['addPerson']>>;

/** What Ann has on screen, until she closes the lid. */
async function look(ann: Person, boardId: string) {
  const { session, served } = await ann.serve(boardId);
  if (!served) throw new Error('Nothing is sent.');
  const said: string[] = [];
  const needs = ann.needs();
  const read = vi.fn(needs.database.read) as typeof needs.database.read & Mock;
  const boards = {
    ...needs,
    database: { ...needs.database, read },
    document: Object.assign(new EventTarget(), { hidden: false }),
    fileServers: [],
    announce: (text: string) => said.push(text),
  };
  const board = { boards, boardId, name: 'Tea' } as unknown as BoardOnScreen;
  const life = createLife();
  const model = createPeopleModel(board, { session, served }, life);
  const close = async () => {
    await life.close();
    await session.close();
  };
  return { model, said, close, read };
}

/** Ann keeps a board, and Ben is on it. */
async function createBoard(people: People) {
  const [ann, ben] = [await people.addPerson(), await people.addPerson()];
  const boardId = await ann.make({ name: 'Tea' }, [A]);
  const draft = await ann.open(boardId);
  const link = await ann.share(draft);
  await draft.close();
  await ben.join(link);
  const member = await ben.serve(boardId);
  await member.session.dispatch({ type: 'setMemberName', pubkey: ben.pubkey, name: 'Ben' });
  const removal = { kind: 'remove', people: [ben.pubkey] } as const;
  return { ann, ben, boardId, removal };
}

test('a removal goes on where it was when the program was closed, and says what it is at', async () => {
  expectWarning('A board is signed on the page');
  expectWarning('Snapshot read runs on the page');
  const people = createPeople();
  const { ann, ben, boardId, removal } = await createBoard(people);
  const first = await look(ann, boardId);
  await people.until(() => first.model.facts?.people.people.length === 2 && first.model.nameOf(ben.pubkey) === 'Ben');
  expect(first.model.card).toBeNull();

  people.silent.add(A);
  void first.model.start(removal);
  await people.until(() => first.model.facts?.progress);
  expect(first.model.card).toMatchObject({ heading: 'Removing Ben', isLocked: true, isOut: false });
  await first.close();

  const again = await look(ann, boardId);
  await people.until(() => again.model.facts);
  expect(again.model.card).toMatchObject({ heading: 'Removing Ben', isLocked: true });
  people.silent.clear();
  await people.until(() => again.said.includes('Tea has a new key, and Ben wasn’t given it.'));
  await people.until(() => again.model.facts?.people.people.length === 1);
  expect(again.model.card?.isLocked ?? false).toBe(false);
});

test('the people on a board are read anew when something changes there, not every few seconds', async () => {
  expectWarning('A board is signed on the page');
  expectWarning('Snapshot read runs on the page');
  const people = createPeople();
  const { ann, boardId } = await createBoard(people);
  const { model, read } = await look(ann, boardId);
  const passMinutes = async (minutes: number) => {
    for (let step = 0; step < minutes * 1200; step++) await people.clock.pass(50);
  };
  await passMinutes(2);
  const before = read.mock.calls.length;
  await passMinutes(1);
  expect(read.mock.calls.length - before).toBeLessThan(4);

  const carl = await people.addPerson();
  await carl.join(model.facts?.invite?.link ?? '');
  const { session } = await carl.serve(boardId);
  await session.dispatch({ type: 'setMemberName', pubkey: carl.pubkey, name: 'Carl' });
  const since = people.clock.steadyMs();
  await people.until(() => model.facts?.people.people.length === 3);
  expect(people.clock.steadyMs() - since).toBeLessThan(30_000);
});

test('a change that no relay has can be taken back', async () => {
  expectWarning('A board is signed on the page');
  expectWarning('Snapshot read runs on the page');
  const people = createPeople();
  const { ann, boardId, removal } = await createBoard(people);
  const { model, said } = await look(ann, boardId);
  await people.until(() => model.facts?.people.people.length === 2);
  people.silent.add(A);
  void model.start(removal);
  await people.until(() => model.facts?.progress);
  expect(await people.settled(model.cancel())).toBe(true);
  expect([model.card, said.at(-1)]).toEqual([null, expect.stringContaining('is still in.')]);

  people.silent.clear();
  await people.clock.pass(60_000);
  expect([model.card, model.facts?.people.people.length]).toEqual([null, 2]);
});

test('a change that can’t be made says why, and can be tried again', async () => {
  expectWarning('A board is signed on the page');
  expectWarning('boards: the key is not changed');
  const people = createPeople();
  const { ann, boardId } = await createBoard(people);
  const { model } = await look(ann, boardId);
  await people.until(() => model.facts?.people.people.length === 2);
  await people.settled(model.start({ kind: 'remove', people: ['f'.repeat(64)] }));
  expect(model.card).toMatchObject({ id: 'refused', isLocked: false, actions: ['close'] });
  model.forgetRefusal();
  expect(model.card).toBeNull();
});
