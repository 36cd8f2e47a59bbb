import { expect, test } from 'vitest';
import { deviceInMemory } from '../records/records-fixture.ts';
import { dismissSelfDestructed, noteSelfDestructed, recentSelfDestructs } from './recent-self-destructs.ts';

test('the latest fifty of a week are known, until the person has seen them', () => {
  const store = deviceInMemory();
  const idOf = (index: number) => `${index}`.padStart(32, '0');
  for (let at = 0; at <= 50; at++) noteSelfDestructed(store, at, idOf(at));
  const known = (now: number) => recentSelfDestructs(store, now).map(({ at }) => at);
  expect([known(50).length, known(50)[0], known(50).at(-1)]).toEqual([50, 50, 1]);
  dismissSelfDestructed(store, 50, idOf(50));
  expect(known(50)[0]).toBe(49);
  expect(known(7 * 86_400 + 48)).toEqual([49]);
  dismissSelfDestructed(store, 7 * 86_400 + 48, idOf(49));
  expect(store.keys()).toEqual([]);
});
