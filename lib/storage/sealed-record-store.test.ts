/*
 * Exercises the sealed store from two sides: through `inTurn`, as a window would, and through a
 * plain `idb` connection that inspects or damages what was stored. Two stores opened under one
 * name reach the same database, which is how the tests play a second window. Each test has a
 * database name of its own, so neither sees the other's record.
 */
import { openDB } from 'idb';
import { expect, test } from 'vitest';
import { fromUtf8, utf8 } from '../crypto/bytes.ts';
import type { Lock } from '../flow/lock.ts';
import { createTurns } from '../flow/turns.ts';
import { createSealedRecordStore, type SealedRecordStore, UnreadableRecordError } from './sealed-record-store.ts';

const inTurn = createTurns();
/**
 * The lock's name is ignored, so all stores opened here share a single queue.
 */
const lock: Lock = (_name, work) => inTurn(work);
const openStore = (name: string, purpose = 'a test') => createSealedRecordStore({ name, purpose, mostBytes: 64, lock });

const write = (store: SealedRecordStore, text: string) => store.inTurn((record) => record.write(utf8(text)));
const read = (store: SealedRecordStore) =>
  store.inTurn(async (record) => {
    // An empty `Uint8Array` is truthy, so an empty record reads as '' and null is left for a
    // missing one.
    const plain = await record.read();
    return plain && fromUtf8(plain);
  });

test('a record is sealed, and windows that change it at the same time lose no change', async () => {
  const store = openStore('one');
  expect(await read(store)).toBeNull();
  await write(store, '');
  const add = (text: string) =>
    store.inTurn(async (record) => record.write(utf8(fromUtf8((await record.read()) ?? new Uint8Array()) + text)));
  await Promise.all(['Ann ', 'Ben ', 'Cat'].map(add));
  expect(await read(openStore('one'))).toBe('Ann Ben Cat');

  const database = await openDB('one');
  const { nonce, ciphertext } = await database.get('records', 'active');
  expect([nonce.length, ciphertext.length]).toEqual([12, 'Ann Ben Cat'.length + 16]);
  const { key } = await database.get('keys', 'device');
  await expect(crypto.subtle.exportKey('raw', key)).rejects.toThrow();
  database.close();

  await store.inTurn((record) => record.erase());
  expect(await read(store)).toBeNull();
});

test('a record that was damaged, cut or sealed for another purpose never counts as absent', async () => {
  const store = openStore('two');
  await write(store, 'Ann');
  await expect(read(openStore('two', 'another purpose'))).rejects.toThrow(UnreadableRecordError);
  const database = await openDB('two');
  const kept = await database.get('records', 'active');
  // Each case spoils one field. `readSealed` refuses version 2 and the 65 bytes, one above
  // `mostBytes`; the 16-byte nonce passes its type check and fails on opening.
  for (const damage of [{ version: 2 }, { nonce: new Uint8Array(16) }, { ciphertext: new Uint8Array(65) }]) {
    await database.put('records', { ...kept, ...damage });
    await expect(read(store)).rejects.toThrow(UnreadableRecordError);
  }
  // With the good record back, the missing key is the one cause left for the next failure.
  await database.put('records', kept);
  await database.clear('keys');
  await expect(read(store)).rejects.toThrow(UnreadableRecordError);
  database.close();
  // 49 bytes and the 16 of the seal make 65, one too many for the limit of 64.
  await expect(write(store, 'x'.repeat(49))).rejects.toThrow('too long');
});
