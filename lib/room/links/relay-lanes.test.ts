import { expect, test } from 'vitest';
import { laneOfRelays } from './relay-lanes.ts';

test('a way is as public as its most public relay, however the relays are written', () => {
  const circle = ['wss://Home.example', 'ws://127.0.0.1:7000/'];
  expect(laneOfRelays(['wss://home.example/', 'ws://127.0.0.1:7000'], circle)).toBe('sheltered');
  expect(laneOfRelays(['wss://home.example/', 'wss://relay.example/'], circle)).toBe('public');
  expect(laneOfRelays([], circle)).toBeNull();
});
