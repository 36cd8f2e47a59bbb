import { expect, test } from 'vitest';
import { checkRoomRelays, checkStorageNodes, nodeHostOf } from './relay-and-storage-lists.ts';

const eight = (url: (index: number) => string) => Array.from({ length: 8 }, (_, index) => url(index));
const onion = `${'a2'.repeat(28)}.onion`;

test('a room relay has only one valid spelling', () => {
  const good = ['wss://relay.example/', 'wss://relay.example/path', 'ws://127.0.0.1:7000/', 'ws://[::1]/'];
  expect(checkRoomRelays(good)).toEqual(good);
  const spelling = 'in canonical form, without credentials: ';
  const cases: [unknown, string][] = [
    [[], 'a room relay list needs at least one relay'],
    [null, 'a room relay list needs at least one relay'],
    [[...eight((index) => `wss://${index}.example/`), 'wss://8.example/'], 'a room can list at most 8 relays'],
    [['wss://relay.example'], `${spelling}wss://relay.example`],
    [['wss://Relay.example/'], spelling],
    [['wss://relay.example/path/'], spelling],
    [['wss://relay.example/#a'], spelling],
    [['wss://ann:secret@relay.example/'], spelling],
    [['ws://relay.example/'], spelling],
    [[7], spelling],
    [['wss://relay.example/', 'wss://relay.example/'], 'room relays must not repeat'],
  ];
  for (const [list, message] of cases) expect(() => checkRoomRelays(list), String(list)).toThrow(message);
});

test('a storage node has only one valid spelling', () => {
  const good = [
    'https://files.example',
    'https://files.example:8443/a/b_c.d~e-f',
    'http://localhost:8080/files',
    'http://127.1.2.3',
    'https://203.0.113.7',
    `http://${onion}`,
  ];
  for (const url of good) expect(nodeHostOf(url), url).toBe(new URL(url).hostname);
  const bad = [
    'https://files.example/',
    'https://files.example:443',
    'http://localhost:80',
    'https://files.example:0443',
    'https://files.example:65536',
    'http://files.example',
    'http://127.evil.example',
    'http://localhost.evil.example',
    'https://Files.example',
    'https://-files.example',
    'https://files..example',
    'https://files.example/a/../b',
    'https://files.example/a?b',
    'https://ann@files.example',
    'https://203.0.113',
    'https://203.0.113.07',
    'https://203.0.113.256',
    'https://0xcb007107',
    `https://files.example/${'a'.repeat(256)}`,
    'files.example',
    null,
  ];
  for (const url of bad) expect(nodeHostOf(url), String(url)).toBeNull();
});

test('a storage list may be empty, and names each host once', () => {
  expect(checkStorageNodes([])).toEqual([]);
  const cases: [unknown, string][] = [
    [{}, 'storage nodes must be a list'],
    [[...eight((index) => `https://${index}.example`), 'https://8.example'], 'at most 8 storage nodes'],
    [['https://files.example/'], '(https, or http only on this machine): https://files.example/'],
    [['https://files.example/a', 'https://files.example/b'], 'must not share a host name: files.example'],
  ];
  for (const [list, message] of cases) expect(() => checkStorageNodes(list)).toThrow(message);
});
