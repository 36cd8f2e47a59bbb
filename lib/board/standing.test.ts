import { beforeEach, expect, test, vi } from 'vitest';
import { createPeople } from './join/people-fixture.ts';

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

/** Ann's board, which both have open. */
async function createPair() {
  const people = createPeople();
  const [ann, ben] = [await people.addPerson(), await people.addPerson()];
  const boardId = await ann.make();
  const draft = await ann.open(boardId);
  const link = await ann.share(draft);
  await draft.close();
  const atAnns = await ann.serve(boardId);
  await ben.join(link);
  const atBens = await ben.serve(boardId);
  for (const { served } of [atAnns, atBens]) served?.standing.onChange(() => {});
  await people.until(() => atAnns.served?.isHeard() && atBens.served?.isHeard());
  return { ...people, ben, atAnns, atBens };
}

test('a change counts as undelivered from the press until a relay has it', async () => {
  const { relays, silent, until, clock, atAnns } = await createPair();
  const standing = () => atAnns.served?.standing.now;
  for (const [address, relay] of relays) {
    silent.add(address);
    relay.cut();
  }
  await until(() => !atAnns.served?.isHeard());
  await atAnns.addCard('Milk');
  expect(standing()?.undelivered).toBe(1);
  await clock.pass(60_000);
  expect(standing()).toMatchObject({ undelivered: 1, hold: { why: 'silent' } });
  silent.clear();
  await until(() => standing()?.undelivered === 0);
  expect(standing()?.hold).toBeNull();
});

test('a member whose clock is slow knows that changes by others come late', async () => {
  const { until, ben, atAnns, atBens } = await createPair();
  ben.setClock(-400_000);
  await atAnns.addCard('Milk');
  await until(() => atBens.served?.standing.now.hasLateNews);
  expect(atBens.cards()).not.toContain('Milk');
  await until(() => atBens.cards().includes('Milk') && !atBens.served?.standing.now.hasLateNews);
});
