import { expect, test } from 'vitest';
import { areElsewhere, areOnThisComputer, checkRelayList, cleanRelayUrls, normalizeRelayUrl } from './relay-url.ts';

test.each([
  ['relay.example', 'wss://relay.example/'],
  ['https://Relay.Example:443//a///b/', 'wss://relay.example/a/b'],
  ['ws://localhost:80', 'ws://localhost/'],
  ['wss://r.example/?b=2&a=1#x', 'wss://r.example/?a=1&b=2'],
  ['http://[::1]:8080/x/', 'ws://[::1]:8080/x'],
])('%s is written %s', (text, url) => expect(normalizeRelayUrl(text)).toBe(url));

test('a text that is not an address has no normal form', () => {
  expect(() => normalizeRelayUrl('')).toThrow('Invalid URL: wss://');
});

test.each([
  { relays: ['wss://127.0.0.1:4869/', 'wss://relay.example:4869/'], isHere: true, isElsewhere: false },
  { relays: ['wss://127.0.0.1:4869/', 'wss://nos.lol/'], isHere: false, isElsewhere: true },
  { relays: ['wss://relay.example/'], isHere: false, isElsewhere: false },
  // a relay of somebody's own
  { relays: ['ws://localhost:7777/'], isHere: false, isElsewhere: false },
  { relays: [], isHere: false, isElsewhere: false },
])('a room on $relays is found by this computer alone: $isHere, and by others: $isElsewhere', (room) => {
  expect([areOnThisComputer(room.relays), areElsewhere(room.relays)]).toEqual([room.isHere, room.isElsewhere]);
});

const UNSAFE = 'use a wss:// relay URL (ws:// is allowed only on localhost)';
const A = 'wss://a.example/';

test.each<[string, unknown[], string]>([
  ['nothing', [], 'at least one relay is required'],
  ['17 relays', Array.from({ length: 17 }, (_, index) => `wss://r${index}.example`), 'use at most 16 relays'],
  ['an unencrypted relay far away', ['ws://127.0.0.2'], UNSAFE],
  ['a bare name', ['relay.example'], UNSAFE],
  ['an entry without an address', [{ read: true, write: true }], UNSAFE],
  ['a password', ['wss://ann:secret@a.example'], 'relay URLs cannot contain credentials or fragments'],
  ['a relay for nothing', [{ url: A, read: false, write: false }], 'each relay must allow reading or writing'],
  ['one relay in two spellings', [A, 'wss://A.example'], 'that relay is already in the list'],
])('a relay list with %s is refused', (_, list, text) => expect(() => checkRelayList(list)).toThrow(text));

test('a relay list comes back normalised, and cleaning leaves out addresses that cannot be dialled', () => {
  const said = { url: 'wss://a.example', read: true, write: false, circle: 'yes', more: 1 };
  const box = { url: 'wss://b.example/', read: true, write: true, circle: true };
  expect(checkRelayList([' ws://127.0.0.1:7777 ', said, box])).toEqual([
    { url: 'ws://127.0.0.1:7777/', read: true, write: true },
    { url: A, read: true, write: false },
    box,
  ]);
  expect(cleanRelayUrls([A, 7, 'wss://a.example', 'javascript:alert(1)', 'wss://b.example/'])).toEqual([
    A,
    'wss://b.example/',
  ]);
});
