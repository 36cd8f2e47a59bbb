import { expect, test } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createCallRoute } from './call-route.ts';

function createRoute() {
  const clock = createFakeClock();
  const begun = clock.nowMs();
  const log: string[] = [];
  const note = (what: string) => () => log.push(`${(clock.nowMs() - begun) / 1000} ${what}`);
  const needs = { clock, random: () => 0.5, connect: note('connect'), disconnect: note('rest'), onChange() {} };
  return { route: createCallRoute(needs), clock, log };
}

test('a device that has just come begins, and is called when it does not', async () => {
  const { route, clock, log } = createRoute();
  route.expect();
  await clock.pass(999);
  expect([route.state, log]).toEqual(['connecting', []]);
  await clock.pass(1);
  route.wake();
  expect(log).toEqual(['1 connect']);

  const other = createRoute();
  other.route.expect();
  other.route.wake();
  await other.clock.pass(5000);
  expect(other.log).toEqual(['0 connect']);
});

test('a device that cannot be reached is tried again after longer and longer pauses, and at once when it tries itself', async () => {
  const { route, clock, log } = createRoute();
  route.begin();
  for (const rest of [5000, 10_000, 20_000]) {
    route.failed();
    await clock.pass(rest);
  }
  expect(log).toEqual(['0 connect', '0 rest', '5 connect', '5 rest', '15 connect', '15 rest', '35 connect']);
  route.failed();
  route.wake();
  route.wake();
  route.connected();
  await clock.pass(120_000);
  expect([route.state, log.slice(7)]).toEqual(['connected', ['35 rest', '35 connect']]);

  route.failed();
  expect([route.state, log.at(-1)]).toEqual(['connecting', '155 connect']);
  route.failed();
  route.close();
  await clock.pass(120_000);
  expect(log.at(-1)).toBe('155 rest');
});

test('a connection counts as lost for two minutes, and a device that is still on the call then has no way', async () => {
  const { route, clock } = createRoute();
  route.begin('relaying');
  expect(route.isLost).toBe(false);
  route.connected();
  await clock.pass(600_000);
  expect(route.isLost).toBe(false);
  route.begin('relaying');
  await clock.pass(119_000);
  expect(route.isLost).toBe(true);
  await clock.pass(1000);
  expect(route.isLost).toBe(false);
});
