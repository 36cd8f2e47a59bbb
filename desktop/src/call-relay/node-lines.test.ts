/*
 * Feeds the status line reader valid lines and broken ones, and feeds the line cutter text split
 * at awkward places. Two valid sample messages are the base: many cases spread one of them and
 * override a single field, so that a null result can be put down to that field.
 */
import { expect, test } from 'vitest';
import { createLineCutter, readStatusLine } from './node-lines.ts';

/**
 * The version stands before the spread, so a case can replace it, as the one with `v: 2` does.
 */
const line = (value: object) => readStatusLine(JSON.stringify({ v: 1, ...value }));

const READY = {
  event: 'ready',
  endpoint: 'wirrel://node',
  pairing: 'p'.repeat(43),
  urls: ['turn:203.0.113.9:23456?transport=udp'],
  relayPortMap: [[49_200, 50_200]],
};
const MAPPED = {
  event: 'portmap',
  state: 'mapped',
  method: 'upnp',
  allocationPorts: 10,
  requested: 10,
  permanent: false,
};

test('lines of the node give what this program uses of them', () => {
  // The reader gives back only how many port pairs there are, so the list itself is taken out: one
  // pair becomes `allocationPorts: 1`.
  const { relayPortMap: _, ...ready } = READY;
  expect(line({ ...READY, more: 'news' })).toEqual({ ...ready, allocationPorts: 1 });
  expect(line({ ...READY, event: 'urls', relayPortMap: [] })).toMatchObject({ event: 'urls', allocationPorts: 0 });
  // Once its reason has passed the check, a changed mapping reads just like a new one.
  expect(line({ ...MAPPED, state: 'changed', reason: 'port' })).toEqual(line(MAPPED));
  expect(line({ event: 'portmap', state: 'failed', reason: 'double-nat' })).toEqual({
    event: 'lost',
    reason: 'double-nat',
  });
});

test.each<[string, object]>([
  ['three addresses', { ...READY, urls: Array(3).fill(READY.urls[0]) }],
  ['an address with a name', { ...READY, urls: ['turn:node.example:23456?transport=udp'] }],
  ['a port of the system', { ...READY, urls: ['turn:203.0.113.9:443?transport=udp'] }],
  ['a short pairing', { ...READY, pairing: 'p'.repeat(42) }],
  ['another scheme', { ...READY, endpoint: 'https://node' }],
  ['a pair of three ports', { ...READY, relayPortMap: [[49_200, 50_200, 1]] }],
  ['another version', { ...READY, v: 2 }],
  ['an unknown method', { ...MAPPED, method: 'magic' }],
  ['a change without a reason', { ...MAPPED, state: 'changed' }],
  ['an inherited word as a reason', { event: 'portmap', state: 'lost', reason: 'toString' }],
  ['a count below zero', { event: 'control', relays: -1 }],
  ['an unknown event', { event: 'news' }],
])('a line with %s is ignored', (_name, value) => {
  expect(line(value)).toBeNull();
});

test('lines come in any pieces, and one that is too long is dropped whole', () => {
  const lines: string[] = [];
  const cut = createLineCutter((text) => lines.push(text));
  // The 8192 x’s just fit. One y more than that is too long, so the z before the line break goes
  // too, and `last` is taken again.
  for (const text of ['on', 'e\ntwo\n', 'x'.repeat(8192), '\n', 'y'.repeat(8192), 'y', 'z\n', 'last\n']) cut(text);
  expect(lines).toEqual(['one', 'two', 'x'.repeat(8192), 'last']);
});
