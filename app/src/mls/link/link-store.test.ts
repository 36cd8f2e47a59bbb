import { deleteDB, openDB } from 'idb';
import { beforeEach, expect, test } from 'vitest';
import { fromHex } from '../../../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { readLinkRecord, writeLinkRecord } from '../../../../lib/device-link/link-record.ts';
import { createLock } from '../../../../lib/mls/custody/custody-fixture.ts';
import { roomLinkDatabaseName, roomLinkStore } from './link-store.ts';

const NAMES = 'quendle-qmls-room-link-v1:names';
const PROOF = '5fdaafb13d5cc8afc4def85e788276331379cfd35347319a669ed4b31d3c5d79';
const REFUSED = 'Room connection naming custody could not be verified.';
const [ann, ben] = [1, 2].map((each) => publicKeyOf(new Uint8Array(32).fill(each))) as [string, string];
const lock = createLock();

beforeEach(async () => {
  for (const { name } of await indexedDB.databases()) if (name) await deleteDB(name);
});

async function keepNamesKey(proof: Uint8Array): Promise<void> {
  const seed = Uint8Array.from({ length: 32 }, (_, at) => at);
  const key = await crypto.subtle.importKey('raw', seed, { name: 'HMAC', hash: 'SHA-256' }, false, ['sign']);
  const database = await openDB(NAMES, 1, { upgrade: (fresh) => void fresh.createObjectStore('keys') });
  await database.put('keys', { key, proof }, 'names');
  database.close();
}

test('a database’s name does not tell whose it is', async () => {
  await keepNamesKey(fromHex(PROOF));
  expect(await roomLinkDatabaseName(ann, lock)).toBe(
    'quendle-qmls-room-link-v1:24e429bc38d1c301116a746b9627ba4a58f16db2996977eb80a487a943e7e1f5',
  );
  await keepNamesKey(fromHex(PROOF).with(0, 0));
  await expect(roomLinkDatabaseName(ann, lock)).rejects.toThrow(REFUSED);
});

test('each account finds its own record again, and none is taken for absent when something is lost', async () => {
  const config = { transportSeed: new Uint8Array(32).fill(3), relayUrls: ['wss://link.example/'], routes: [] };
  const write = (account: string) =>
    roomLinkStore(account, lock).inTurn((record) => writeLinkRecord(record, { account, ...config }));
  const read = (account: string) => roomLinkStore(account, lock).inTurn(readLinkRecord);
  await Promise.all([write(ann), write(ben)]);
  expect(await read(ann)).toEqual({ account: ann, ...config });

  const [ofAnn, ofBen] = await Promise.all(
    [ann, ben].map(async (each) => openDB(await roomLinkDatabaseName(each, lock))),
  );
  await ofAnn?.put('records', await ofBen?.get('records', 'active'));
  await ofAnn?.put('keys', await ofBen?.get('keys', 'device'), 'device');
  for (const use of [read, write]) {
    await expect(use(ann)).rejects.toThrow('The dedicated room connection storage could not be verified.');
  }
  for (const database of [ofAnn, ofBen]) database?.close();

  await deleteDB(NAMES);
  for (const _again of [1, 2]) await expect(read(ben)).rejects.toThrow(REFUSED);
});
