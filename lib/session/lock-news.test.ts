import { expect, test } from 'vitest';
import { type LockNews, watchLock } from './lock-news.ts';
import { authoritySk, createWorld, openSession } from './session-fixture.ts';

test('members who are present learn of a removal once, but not those who come later, nor of a scheduled change', async () => {
  const world = createWorld();
  const keeper = openSession(world, 'Kim', { room: { authoritySk } });
  const [ann, cal] = [openSession(world, 'Ann'), openSession(world, 'Cal')];
  const news: LockNews[] = [];
  ann.onLockNews((each) => news.push(each));
  for (const session of [keeper, ann, cal]) await session.join();
  await world.clock.pass(10_000);
  await Promise.all([keeper.rekey({ removed: [cal.participant], by: keeper.participant }), world.clock.pass(10_000)]);
  expect(news).toMatchObject([{ is: 'moved', epoch: 1, removed: [cal.participant], by: keeper.participant }]);
  await Promise.all([keeper.rekey({ scheduled: true }), world.clock.pass(10_000)]);
  expect([ann.epoch, news.length]).toEqual([2, 1]);

  await world.clock.pass(120_000);
  const later = openSession(world, 'Ben');
  const heard: LockNews[] = [];
  later.onLockNews((each) => heard.push(each));
  await later.join();
  await world.clock.pass(60_000);
  expect(heard).toEqual([]);
});

test('a part that cannot be read is reported only to members who were there before', () => {
  const lock = watchLock(() => []);
  const news: LockNews[] = [];
  lock.onNews((each) => news.push(each));
  lock.gap({ from: 0, to: 3, at: 1 });
  lock.gap({ from: 1, to: 3, at: 2 });
  expect(news).toEqual([{ is: 'gap', at: 2 }]);
});
