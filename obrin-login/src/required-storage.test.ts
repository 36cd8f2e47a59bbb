/*
 * Runs two login storages over one shared map and one fake clock, the way two windows share a
 * browser's storage. Sessions, the client key and pending redirects are written through one and
 * read or contested through the other. What is tested is that a write based on outdated values
 * fails instead of overwriting what the other window has stored.
 */
import { expect, test } from 'vitest';
import { createFakeClock } from '../../testing/fake-clock.ts';
import { createLocalSignerFromNsec } from './local-signer.ts';
import { APART, PUBKEY_1, SECRET_1 } from './login-fixture.ts';
import { createSessionFromSigner } from './login-proof.ts';
import { OBRIN_LOGIN_KEYS } from './login-storage.ts';
import { clearPendingRedirect, readPendingRedirect, storePendingRedirect } from './pending-logins.ts';
import { type AtomicStorage, requiredLoginStorage } from './required-storage.ts';
import { clearSessionStorage, loadOrCreateClientKey, persistSession, readStoredSession } from './stored-session.ts';

/**
 * Taken by position, so the order in which the keys are declared matters here.
 */
const SESSION_KEYS = Object.values(OBRIN_LOGIN_KEYS).slice(0, 7);

/** Two windows over one storage, which other windows may change between any two steps. */
function openWindows() {
  const clock = createFakeClock();
  const texts = new Map<string, string>();
  const read = (key: string) => texts.get(key) ?? null;
  const write = (key: string, text: string | null) => void (text === null ? texts.delete(key) : texts.set(key, text));
  let meanwhile = () => {};
  const source: AtomicStorage = {
    getItem: async (key) => read(key),
    getItems: async (keys) => Object.fromEntries(keys.map((key) => [key, read(key)])),
    // All or nothing: the session keys are compared before the first write. A missing text reads
    // as null, so a key that `expected` leaves out counts as changed.
    async setItems(changes, expected) {
      meanwhile();
      if (SESSION_KEYS.some((key) => read(key) !== expected[key])) return false;
      for (const [key, text] of Object.entries(changes)) write(key, text);
      return true;
    },
    // Compares one key only, and does not run the change planned by `beforeNextWrite`.
    async compareAndSetItem(key, expected, next) {
      if (read(key) !== expected) return false;
      write(key, next);
      return true;
    },
  };
  const open = () => requiredLoginStorage(source, clock);
  return {
    clock,
    texts,
    one: open(),
    other: open(),
    beforeNextWrite(change: () => void) {
      // Resets itself before it runs the change, so just one `setItems` call is disturbed.
      meanwhile = () => {
        meanwhile = () => {};
        change();
      };
    },
  };
}

async function signIn() {
  const signer = createLocalSignerFromNsec(SECRET_1);
  const session = await createSessionFromSigner(signer, {
    appName: 'Quendle',
    origin: APART.origin,
    clock: createFakeClock(),
  });
  return { ...session, method: 'nip07' as const };
}

test('a sign-in is kept whole, or fails and leaves the one of another window', async () => {
  const { clock, texts, one, other, beforeNextWrite } = openWindows();
  const session = await signIn();
  await persistSession({ ...session, displayName: 'Ada' }, one);
  expect(await readStoredSession(other, clock.nowMs())).toMatchObject({ pubkey: PUBKEY_1, displayName: 'Ada' });

  // The change lands when the expected values are already fixed: they still say Ada while the map
  // says Ben, so nothing is written.
  beforeNextWrite(() => texts.set(OBRIN_LOGIN_KEYS.displayName, 'Ben'));
  await expect(persistSession(session, one)).rejects.toThrow('required-storage-session-conflict');
  expect(texts.get(OBRIN_LOGIN_KEYS.displayName)).toBe('Ben');

  // Only the method changes, and the rest still belongs to the other sign-in. Such a mixture is
  // refused, not read in part.
  texts.set(OBRIN_LOGIN_KEYS.method, 'bunker');
  await expect(readStoredSession(one, clock.nowMs())).rejects.toThrow('required-storage-invalid-session');
  // whoever wants to be signed out is, whatever lies there
  await clearSessionStorage(one, PUBKEY_1);
  expect([...texts]).toEqual([]);
});

test('two windows that make the key of this program at once go on with the same one', async () => {
  const { one, other } = openWindows();
  // Started together, so both may find no key before either has written one. The later writer has
  // to take over the stored key.
  const [first, second] = await Promise.all([loadOrCreateClientKey(one), loadOrCreateClientKey(other)]);
  expect(first).toEqual(second);
});

test('a sign-in that is away keeps others waiting for five minutes, not for ever', async () => {
  const { clock, one, other } = openWindows();
  const pending = () => ({
    challenge: 'ab'.repeat(32),
    origin: APART.origin,
    appName: 'Quendle',
    createdAt: clock.nowMs(),
  });
  await storePendingRedirect(one, pending());
  await expect(storePendingRedirect(other, pending())).rejects.toThrow('required-storage-pending-conflict');
  // Five minutes are 300,000 ms, so this is the first millisecond beyond them.
  await clock.pass(300_001);
  await storePendingRedirect(other, pending());
  // the window that was too late does not end what another one has begun
  await expect(clearPendingRedirect(one)).rejects.toThrow('required-storage-pending-conflict');
  // The clock has stood still since the second redirect was stored, so a fresh `pending()` equals
  // it. The first one differs in `createdAt`, by 300,001 ms.
  expect(await readPendingRedirect(other)).toEqual(pending());
  await clearPendingRedirect(other);
  expect(await readPendingRedirect(one)).toBeNull();
});
