import { openDB } from 'idb';
import { expect, test } from 'vitest';
import { fromHex } from '../../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createHistoryIndex, type HistoryDocument } from './history-index.ts';
import { createHistoryIndexStore } from './index-store.ts';

const T = 1_767_225_600;
const id = (digit: string) => digit.repeat(64);
const clock = createFakeClock();
const open = (name: string) => createHistoryIndex({ store: createHistoryIndexStore(async () => name), clock });
const item = (digit: string, text: string, more: Partial<HistoryDocument> = {}): HistoryDocument => ({
  id: id(digit),
  sentAt: T,
  text,
  ...more,
});

test('finds what was kept, the newest first, also from another window', async () => {
  const [one, other] = [open('found'), open('found')];
  await one.add([item('a', 'Bring the red kettle'), item('b', 'No cups', { sentAt: T + 1, files: ['Kettle.png'] })]);
  await other.add([item('c', 'The kettle again'), item('a', 'Twice')]);
  const found = async (query: string, limit?: number) => (await one.search(query, limit)).map((each) => each.id[0]);
  expect(await found(' KETTLE ')).toEqual(['b', 'c', 'a']);
  expect(await found('', 1)).toEqual(['b']);
  expect([await one.count(), await other.count()]).toEqual([3, 3]);
  await expect(one.search('', 501)).rejects.toThrow('Use a local search limit from 1 to 500.');
});

test('what was deleted never comes back', async () => {
  const index = open('deleted');
  await index.add([item('a', 'A note')]);
  expect([await index.remove(id('a')), await index.remove(id('a')), await index.remove(id('b'))]).toEqual([
    true,
    false,
    false,
  ]);
  expect(await open('deleted').add([item('a', 'A note'), item('b', 'Another')])).toEqual(['retired', 'stored']);
  expect(await index.search('')).toHaveLength(1);
});

test('one long item keeps nothing else out', async () => {
  const index = open('long');
  const room = 65_536 - JSON.stringify(item('a', '')).length;
  const items = [item('a', 'x'.repeat(room)), item('b', 'x'.repeat(room + 1)), item('c', 'short')];
  expect(await index.add(items)).toEqual(['stored', 'too-long', 'stored']);
});

const SEALED =
  'a918cf144ea2386f781d20afa3799698b2288efde5e1018f0e970e732beb3c6817ef8765ec4457bb769c0cf33a687da9804b8eeff85d4f00ac031d7c2ed368bcba47af6af4f687b4a7489a42d5297815f7ad023381ccb42cfa79f21a363eeab97a200c6cea06ec9aa7fb8473cb93ed6115f5af29f4aadb6135d02b2d96e8ec5e59960eff4f876cdf47b58004674f2d91f5e60945b2eaaee35361cd4ee4a7f3f7fbc1581bbec514e8d084ff8d961929c8ca8adee07ba2aa5f52a4d794d65bb29e879743724de3a53b6d2dd4ddd6e799fffe12c17df2ea22fe368d3c6823647c3b0a36133c6fc3fa4062d96d89ca7e8ff0278916';
const seq = (first: number, length = 32) => Uint8Array.from({ length }, (_, index) => first + index);

test('opens records as they are, and none that passes for one of another format', async () => {
  await open('given').count();
  const database = await openDB('given');
  const key = await crypto.subtle.importKey('raw', seq(0), 'AES-GCM', false, ['encrypt', 'decrypt']);
  await database.put('keys', { key }, 'device');
  const record = { key: '0'.repeat(32), version: 2, nonce: seq(32, 12), ciphertext: fromHex(SEALED) };
  await database.put('records', record);
  const ben = publicKeyOf(new Uint8Array(32).fill(2));
  expect(await open('given').search('KETTLE')).toMatchObject([
    { text: 'Bring the red kettle', sentAt: T, participant: ben },
  ]);
  await database.put('records', { ...record, version: 1 });
  await expect(open('given').search('')).rejects.toThrow('Encrypted history record could not be opened.');
  await database.put('records', { ...record, nonce: seq(0, 11) });
  await expect(open('given').count()).rejects.toThrow('Encrypted history record is malformed.');
});
