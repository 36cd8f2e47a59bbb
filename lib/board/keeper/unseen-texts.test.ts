import { test, vi } from 'vitest';
import * as Y from 'yjs';
import { createPeople } from '../join/people-fixture.ts';
import type { BoardSession } from '../ports.ts';

const sizeOf = (session: BoardSession) =>
  session.turn([], async ({ doc }) => Y.encodeStateAsUpdate(doc).length, { mayHaveEnded: true });

test('a long text that a member hides on a board goes from everybody’s devices', async () => {
  // there are no other threads here
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const people = createPeople();
  const [ann, ben] = [await people.addPerson(), await people.addPerson()];
  const boardId = await ann.make();
  const draft = await ann.open(boardId);
  const link = await ann.share(draft);
  await draft.close();
  const atAnns = await ann.serve(boardId);
  await people.until(async () => (await ben.join(link).catch(() => null))?.status === 'joined');
  const atBens = await ben.serve(boardId);
  await atBens.session.commit(({ doc }) => void doc.getMap('views').set('hidden', 'x'.repeat(100_000)));
  await people.until(async () => (await sizeOf(atAnns.session)) > 100_000);

  await people.clock.pass(600_000);
  for (const { session } of [atAnns, atBens]) await people.until(async () => (await sizeOf(session)) < 20_000);
});
