import { expect, test } from 'vitest';
import { isDowngrade, isLane, laneOfRelays, weakestLane } from './relay-lanes.ts';

test('a lane is as public as its most public relay, however the relays are written', () => {
  const circle = ['wss://Home.example', 'ws://127.0.0.1:7000/'];
  expect(laneOfRelays(['wss://home.example/', 'ws://127.0.0.1:7000'], circle)).toBe('sheltered');
  expect(laneOfRelays(['wss://home.example/', 'wss://relay.example/'], circle)).toBe('public');
  expect(laneOfRelays([], circle)).toBeNull();
});

test('of several lanes the most public one counts, and a change to it is a downgrade', () => {
  expect([weakestLane(['direct', 'sheltered']), weakestLane([])]).toEqual(['sheltered', null]);
  expect([isDowngrade('direct', 'public'), isDowngrade('public', 'direct'), isDowngrade('public', 'public')]).toEqual([
    true,
    false,
    false,
  ]);
  expect([isLane('direct'), isLane('toString')]).toEqual([true, false]);
});
