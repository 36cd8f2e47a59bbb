/*
 * Signs in once through a remote signer on a local relay, then restores that session repeatedly
 * from the same storage. The storage carries the state from one start to the next, so the order of
 * the steps matters: the first restore rewrites the link that the second one reads. At the end a
 * signer with another person's key answers in place of the first, and the restore has to fail and
 * clear the sign-in.
 */
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { systemClock } from '../../../lib/flow/clock.ts';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { expectWarning } from '../../../testing/expect-warning.ts';
import { startRelay } from '../../../testing/relay.ts';
import { RemoteSigner } from '../../../testing/remote-signer.ts';
import { login } from '../login.ts';
import { APART, PUBKEY_1, SECRET_1 } from '../login-fixture.ts';
import { OBRIN_LOGIN_KEYS } from '../login-storage.ts';
import { OtherKeyError } from '../other-key-error.ts';
import { restoreSession } from '../restore-session.ts';

let relay: Awaited<ReturnType<typeof startRelay>>;
let signInRelay: Awaited<ReturnType<typeof startRelay>>;
beforeAll(async () => {
  [relay, signInRelay] = await Promise.all([startRelay(), startRelay()]);
});
afterAll(() => Promise.all([relay.close(), signInRelay.close()]));

const relays = { openSocket: (url: string) => new WebSocket(url), clock: systemClock, random: Math.random };
/**
 * Shared by both signers, so that the later one answers under the very key that the stored link
 * names.
 */
const OWN_KEY = 'a'.repeat(64);

async function signerOf(personKey: string): Promise<RemoteSigner> {
  const signer = await new RemoteSigner({ relays: [relay.url], personKey, ownKey: OWN_KEY }).start();
  onTestFinished(() => signer.close());
  return signer;
}

test('a sign-in by a remote signer comes back at every start, until the signer speaks for another account', async () => {
  expectWarning('reconnected bunker pubkey mismatch');
  const remote = await signerOf(SECRET_1);
  const link = `${remote.link}&name=My%20Signer`;
  const storage = createMemoryStore();
  const session = await login({
    ...APART,
    ...relays,
    appName: 'Quendle',
    storage,
    host: {},
    dialog: async (ways) => {
      const { signal } = new AbortController();
      return ways.prove(await ways.connectBunker(link, { signal, showApproval() {} }), signal);
    },
  });
  expect(session).toMatchObject({ pubkey: PUBKEY_1, method: 'bunker' });
  // The restores below have to open a connection of their own from what was stored.
  await session?.signer.close();

  const start = async () => {
    const needs = { relays, signInRelay: signInRelay.url };
    const restored = await restoreSession({ storage, host: {}, clock: systemClock, remote: needs });
    await restored?.signer.close();
    return restored;
  };
  expect(await start()).toMatchObject({ pubkey: PUBKEY_1, method: 'bunker', authEvent: session?.authEvent });
  // The link held only the first relay at sign-in. The restore added this one and wrote the result
  // back.
  expect(storage.get(OBRIN_LOGIN_KEYS.bunkerUri)).toContain(encodeURIComponent(signInRelay.url));
  expect(await start()).toMatchObject({ pubkey: PUBKEY_1 });

  await remote.close();
  // The client that the closed signer knew is handed to its successor, so the reconnect gets as
  // far as comparing the person's key.
  const [client = ''] = remote.known;
  (await signerOf(SECRET_1.replace('1', '2'))).known.add(client);
  await expect(start()).rejects.toThrow(OtherKeyError);
  // The sign-in is cleared before the error is thrown, so the next start finds none.
  expect(storage.get(OBRIN_LOGIN_KEYS.method)).toBeNull();
});
