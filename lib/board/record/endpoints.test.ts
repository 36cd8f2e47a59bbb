import { expect, test } from 'vitest';
import { canonicalEndpoint, isEndpointList } from './endpoints.ts';

const longest = `wss://relay.example/${'a'.repeat(80)}`;

test.each([
  ['WSS://Relay.Example:443', 'relay', 'wss://relay.example/'],
  ['wss://relay.example/path/', 'relay', 'wss://relay.example/path/'],
  ['ws://127.0.0.1:7777/', 'relay', 'ws://127.0.0.1:7777/'],
  ['http://[::1]/', 'server', 'http://[::1]/'],
  [longest, 'relay', longest],
  [`${longest}a`, 'relay', null],
  ['ws://relay.example/', 'relay', null],
  ['https://relay.example/', 'relay', null],
  ['wss://me@relay.example/', 'relay', null],
  ['wss://relay.example/#', 'relay', null],
  ['relay.example', 'relay', null],
  [7, 'relay', null],
] as const)('%s as a %s is %s', (address, kind, canonical) => {
  expect(canonicalEndpoint(address, kind)).toBe(canonical);
});

test('a board has up to eight different relays and servers each', () => {
  const list = Array.from({ length: 9 }, (_, index) => `wss://${index}.example/`);
  expect([list, list.slice(1), [], ['wss://a.example']].map((each) => isEndpointList(each, 'relay', 1))).toEqual([
    false,
    true,
    false,
    false,
  ]);
  expect(isEndpointList(['wss://a.example/', 'wss://a.example/'], 'relay', 0)).toBe(false);
});
