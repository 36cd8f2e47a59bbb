import { expect, test } from 'vitest';
import { roomBoardFileServer, roomBoardPrivateServer } from './file-places.ts';

const HASH = 'ab'.repeat(32);
const NODE = `tvt://${'b'.repeat(51)}a/`;

test.each([
  [`https://files.example/${HASH}`, 'https://files.example/'],
  [`https://files.example:8443/${HASH}.Txt`, 'https://files.example:8443/'],
  [`https://files.example/${HASH}.tar.gz`, null],
  [`https://files.example/${HASH}.${'a'.repeat(17)}`, null],
  [`https://files.example/${HASH}?a=b`, null],
  [`https://files.example/${HASH}#a`, null],
  [`https://ann@files.example/${HASH}`, null],
  [`http://files.example/${HASH}`, null],
  [`https://files.example/of/${HASH}`, null],
  ['files', null],
])('%s lies on %s', (address, server) => {
  expect(roomBoardFileServer(address, HASH)).toBe(server);
});

test('a card names a server only with the hash under which the file lies there', () => {
  expect(roomBoardFileServer(`https://files.example/${HASH.toUpperCase()}`, HASH.toUpperCase())).toBeNull();
  expect(roomBoardPrivateServer(NODE + HASH, HASH)).toBe(NODE);
  expect(roomBoardPrivateServer(NODE + HASH, 'cd'.repeat(32))).toBeNull();
});
