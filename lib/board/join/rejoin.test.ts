import { beforeEach, expect, test, vi } from 'vitest';
import { requestKeeperChange } from '../keeper/intent.ts';
import { inspectInviteLink } from '../keeper/invite-link.ts';
import { retainBoardInvitation } from '../link/pending.ts';
import { createPeople } from './people-fixture.ts';
import { rejoinEndedBoard } from './rejoin.ts';

beforeEach(() => {
  // there are no other threads here
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

test('a removed member comes back by a new link, and their unsent edits go out after all', async () => {
  const people = createPeople();
  const [ann, ben] = [await people.addPerson(), await people.addPerson()];
  const boardId = await ann.make();
  const draft = await ann.open(boardId);
  const link = await ann.share(draft);
  await draft.close();
  const atAnns = await ann.serve(boardId);
  const linkNow = () => inspectInviteLink(ann.needs().database, boardId, ann.pubkey);
  expect(await linkNow()).toEqual({ epoch: 0, link, problem: null });
  expect(await inspectInviteLink(ben.needs().database, boardId, ben.pubkey)).toBeNull();

  await ben.join(link);
  const first = await ben.serve(boardId);
  await people.until(() => first.cards().length === 3);
  await first.addCard('Sent');
  await people.until(() => atAnns.cards().includes('Sent'));
  await first.session.close();
  // without a network
  const offline = await ben.open(boardId);
  const status = offline.snapshot().columns[0]?.id ?? '';
  await offline.dispatch({ type: 'createRecord', input: { title: 'Unsent', status } });
  await offline.close();

  await requestKeeperChange(atAnns.session, { kind: 'remove', people: [ben.pubkey] });
  atAnns.served?.wake();
  await people.until(async () => (await linkNow())?.epoch === 1);
  expect((await linkNow())?.problem).toBe('welcome-pending');
  await people.until(async () => (await linkNow())?.problem === null);
  const next = await linkNow();
  const removed = await ben.serve(boardId);
  await people.until(() => removed.session.isClosed);

  const ended = await ben.open(boardId);
  expect(ended.snapshot().ended).toMatchObject({ kind: 'removed', unsentChanges: 1 });
  const rejoined = ben.run(async (attempt, needs) => {
    await retainBoardInvitation(attempt, next?.link ?? '', needs);
    return Promise.all([rejoinEndedBoard(attempt, ended, needs), rejoinEndedBoard(attempt, ended, needs)]);
  });
  expect(await rejoined).toEqual([{ status: 'joined' }, { status: 'joined' }]);
  expect(ended.isClosed).toBe(true);

  const again = await ben.serve(boardId);
  expect(again.session.snapshot().ended).toBeUndefined();
  await atAnns.addCard('Meanwhile');
  await people.until(() => atAnns.cards().includes('Unsent') && again.cards().includes('Meanwhile'));
  expect(atAnns.cards().toSorted()).toEqual(again.cards().toSorted());
  expect(new Set(atAnns.cards()).size).toBe(atAnns.cards().length);
});
