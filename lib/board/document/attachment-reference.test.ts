import { expect, test } from 'vitest';
import { isAttachmentReference } from './attachment-reference.ts';

const hash = 'b'.repeat(64);
const origin = 'https://files.example/';
const node = `tvt://${'a'.repeat(52)}/`;
const file = {
  id: 'file',
  hash,
  key: hash,
  name: 'a.png',
  type: 'image/png',
  size: 2 ** 28,
  encryptedSize: 260 * 2 ** 20,
  servers: [origin, 'https://other.example:8443/'],
  addedAt: 0,
};

test.each<[boolean, Partial<Record<keyof typeof file, unknown>>]>([
  [true, {}],
  [true, { servers: [node] }],
  [true, { name: '', type: 'é'.repeat(2048) }],
  [false, { type: 'é'.repeat(2049) }],
  [false, { hash: hash.toUpperCase() }],
  [false, { key: undefined }],
  [false, { size: 0 }],
  [false, { size: 2 ** 28 + 1 }],
  [false, { encryptedSize: 260 * 2 ** 20 + 1 }],
  [false, { addedAt: -1 }],
  [false, { id: '' }],
  [false, { id: '__proto__' }],
  [false, { id: 'x'.repeat(129) }],
  [false, { servers: [] }],
  [false, { servers: [origin, origin] }],
  [false, { servers: [node, origin] }],
  [false, { servers: [`tvt://${'a'.repeat(51)}b/`] }],
  [false, { servers: ['http://files.example/'] }],
  [false, { servers: ['https://files.example'] }],
  [false, { servers: [`${origin}a`] }],
  [false, { servers: ['https://ann@files.example/'] }],
  [false, { servers: [`https://${'x'.repeat(92)}/`] }],
  [false, { servers: Array.from({ length: 9 }, (_, index) => `https://${index}.example/`) }],
])('a file on a card: %s for %j', (isValid, changed) => {
  expect(isAttachmentReference(Object.assign({}, file, changed))).toBe(isValid);
});

test('a stored file is read from its own place alone', () => {
  expect([isAttachmentReference(file, 'file'), isAttachmentReference(file, 'other')]).toEqual([true, false]);
});
