import { beforeEach, expect, test, vi } from 'vitest';
import { A, B, createPeople } from '../join/people-fixture.ts';

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

test('newcomers get in again when one relay has lost all, and the other one has closed down for good', async () => {
  const { silent, clock, relays, addPerson, addRelay } = createPeople();
  const passMinutes = async (minutes: number) => {
    // a disk takes many turns of the engine, and none of the clock
    for (let quarter = 0; quarter < minutes * 240; quarter++) await clock.pass(250);
  };
  const [ann, ben, cem] = [await addPerson(), await addPerson(), await addPerson()];
  silent.add(A);
  const boardId = await ann.make();
  const draft = await ann.open(boardId);
  const link = await ann.share(draft);
  await draft.close();
  silent.delete(A);
  const atAnns = await ann.serve(boardId);
  await passMinutes(5);
  silent.add(B);
  expect(await ben.join(link)).toEqual({ boardId, status: 'joined' });
  await atAnns.session.close();

  for (const address of [A, B]) relays.get(address)?.cut();
  addRelay(A);
  await ann.serve(boardId);
  await passMinutes(15);
  expect(await cem.join(link)).toEqual({ boardId, status: 'joined' });
});
