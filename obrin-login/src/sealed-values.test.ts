/*
 * Runs the sealing wrapper over a plain memory store, so each test can look beneath it at what was
 * really written. Every wrapper here takes the default device key, which is why a second one opens
 * what the first sealed.
 */
import { expect, test } from 'vitest';
import { createMemoryStore } from '../../lib/storage/memory-store.ts';
import { OBRIN_LOGIN_KEYS } from './login-storage.ts';
import { sealedLoginStorage } from './sealed-values.ts';
import { loadOrCreateClientKey } from './stored-session.ts';

const { clientSk, bunkerUri, pubkey } = OBRIN_LOGIN_KEYS;
const KEY = 'ab'.repeat(32);
const LINK = `bunker://${KEY}?relay=wss%3A%2F%2Fr.example%2F&secret=one-time`;

test('secrets of a sign-in lie sealed in any storage, also those that an earlier version left in the clear', async () => {
  const inner = createMemoryStore([[clientSk, KEY]]);
  const storage = sealedLoginStorage(inner);
  // Nothing sets the client key through the wrapper. This read alone makes it lie sealed below.
  expect(await loadOrCreateClientKey(storage)).toEqual(new Uint8Array(32).fill(0xab));
  await storage.set(bunkerUri, LINK);
  await storage.set(pubkey, KEY);
  expect([clientSk, bunkerUri].map((key) => inner.get(key)?.startsWith('sealed.v1.'))).toEqual([true, true]);
  expect(inner.get(pubkey)).toBe(KEY);
  expect(await Promise.all([clientSk, bunkerUri, pubkey].map(sealedLoginStorage(inner).get))).toEqual([KEY, LINK, KEY]);
});

test('a sealed value that was damaged or put under another name is none, and never overwrites a newer one', async () => {
  const inner = createMemoryStore();
  const storage = sealedLoginStorage(inner);
  await storage.set(clientSk, KEY);
  const sealed = inner.get(clientSk) ?? '';
  // The name is bound into the sealing, so the same text fails to open under another key.
  inner.set(bunkerUri, sealed);
  inner.set(clientSk, sealed.slice(0, -4));
  expect([await storage.get(bunkerUri), await storage.get(clientSk)]).toEqual([null, null]);

  inner.set(bunkerUri, LINK);
  // Not awaited: the read has already fetched LINK when the next line replaces it, so the check
  // before writing back finds another text and leaves it.
  const reading = storage.get(bunkerUri);
  inner.set(bunkerUri, 'a newer sign-in');
  await reading;
  expect(inner.get(bunkerUri)).toBe('a newer sign-in');
});
