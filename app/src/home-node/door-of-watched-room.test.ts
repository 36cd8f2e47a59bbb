import { expect, test } from 'vitest';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import type { NodeAsk } from '../../../lib/home-node/ask.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { doorOfWatchedRoom } from './door-of-watched-room.ts';

test('the keeper hears of a guest at the door for as long as the guest waits, and of one who knocks often once in ten minutes', async () => {
  const clock = createFakeClock();
  const told: string[] = [];
  const door = doorOfWatchedRoom(clock, ({ participant }) => {
    told.push(participant);
    return () => void told.push(`${participant} is gone`);
  });
  const knock = (participant: string, seconds: number) =>
    door.ask({ participant, expiresAt: nowSeconds(clock) + seconds } as NodeAsk, async () => {});

  for (const name of ['Ann', 'Ben', 'Cem']) {
    expect(await knock(name, 2)).toBe(false);
    await clock.pass(5000);
  }
  expect(told.splice(0)).toEqual(['Ann', 'Ann is gone']);
  await clock.pass(600_000);
  await knock('Dan', 600);
  door.close();
  expect(told).toEqual(['Dan', 'Dan is gone']);
});
