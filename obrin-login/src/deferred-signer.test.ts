/*
 * Tries the guarded signer against a connection that the test settles by hand. `awaitSigner`
 * begins it with a `connect` whose promise stays open until `come` is called, so a test chooses
 * whether the signer arrives after a request, before it, or after `close`. The arriving signer
 * signs with a local key and carries the awaited link on another relay, so it is accepted unless a
 * test changes a field.
 */
import { expect, test, vi } from 'vitest';
import { fromHex } from '../../lib/crypto/bytes.ts';
import { createGuardedSigner } from './deferred-signer.ts';
import { createLocalSignerFromNsec } from './local-signer.ts';
import { PUBKEY_1, SECRET_1 } from './login-fixture.ts';
import type { RemoteConnection, Signer } from './signer.ts';

const link = (signer: string, relay = 'r') =>
  `bunker://${signer.repeat(32)}?relay=wss%3A%2F%2F${relay}.example&secret=s`;
const EVENT = { kind: 1, created_at: 1, tags: [], content: 'x' };

function awaitSigner() {
  let come: (signer: Signer | null) => void = () => {};
  let connection: RemoteConnection = { bunkerUri: '', clientSecretKey: new Uint8Array() };
  const guarded = createGuardedSigner({
    pubkey: PUBKEY_1,
    bunkerUri: link('ab'),
    clientSecretKey: fromHex('cd'.repeat(32)),
    // Called before `createGuardedSigner` returns, so `come` and `connection` are set by the time
    // a test gets hold of them.
    connect: (asked) => {
      connection = asked;
      return new Promise((resolve) => {
        come = resolve;
      });
    },
  });
  const close = vi.fn(async () => {});
  // The key is a copy: if it were the awaited array itself, a test that zeroes it would change
  // both sides of the comparison, and no mismatch would be seen.
  const signer = (changes: Partial<Signer> = {}): Signer => ({
    ...createLocalSignerFromNsec(SECRET_1),
    connection: { bunkerUri: link('ab', 'moved'), clientSecretKey: connection.clientSecretKey.slice() },
    close,
    ...changes,
  });
  return { guarded, close, signer, come: (arrived: Signer | null) => come(arrived) };
}

test('a signer that comes later signs what was asked meanwhile, also from other relays', async () => {
  const { guarded, close, signer, come } = awaitSigner();
  expect(guarded.capabilities).toEqual({ canSignEvents: false, hasNip44: false });
  const signed = guarded.signEvent(EVENT);
  come(signer());
  expect(await signed).toMatchObject({ pubkey: PUBKEY_1, content: 'x' });
  expect(guarded.capabilities).toEqual({ canSignEvents: true, hasNip44: true });
  expect(guarded.connection.bunkerUri).toBe(link('ab', 'moved'));
  await guarded.close();
  expect(close).toHaveBeenCalledOnce();
  await expect(guarded.signEvent(EVENT)).rejects.toThrow('deferred-bunker-closed');
});

test('another signer than the awaited one is closed, and never asked', async () => {
  const connection = { bunkerUri: link('ef'), clientSecretKey: fromHex('cd'.repeat(32)) };
  // Each differs in one point, the first in the signer's key within the link, the second in the
  // person's key. Either must be enough for a refusal.
  for (const other of [{ connection }, { pubkey: 'ab'.repeat(32) }]) {
    const signEvent = vi.fn();
    const { guarded, close, signer, come } = awaitSigner();
    come(signer({ ...other, signEvent }));
    await expect(guarded.signEvent(EVENT)).rejects.toThrow('deferred-bunker-binding-mismatch');
    expect([signEvent.mock.calls.length, close.mock.calls.length, guarded.capabilities.canSignEvents]).toEqual([
      0,
      1,
      false,
    ]);
  }
  const { guarded, come } = awaitSigner();
  come(null);
  await expect(guarded.signEvent(EVENT)).rejects.toThrow(
    'signer-auth-only: the redirect bunker handoff did not connect',
  );
});

test('a signer that comes after the end is closed, and its key forgotten, also when it has lost its relays', async () => {
  const { guarded, signer, come } = awaitSigner();
  // Before the arrival this is the guarded signer's own copy of the key, the one that `close`
  // wipes, so the zeros can be seen through it afterwards.
  const { clientSecretKey } = guarded.connection;
  const closed = guarded.close();
  const close = vi.fn(() => Promise.reject(new Error('relay-closed')));
  come(signer({ close }));
  await closed;
  expect([await guarded.upgrade, close.mock.calls.length, clientSecretKey]).toEqual([false, 1, new Uint8Array(32)]);
});

test('a person who allows the key’s use late is told when the signer has changed meanwhile', async () => {
  const { guarded, signer, come } = awaitSigner();
  const live = signer();
  come(live);
  // `start` runs after the arrival was checked. Zeroing the key here changes the signer between
  // that check and the one made just before signing.
  const late = {
    start<T>(run: () => Promise<T>) {
      live.connection?.clientSecretKey.fill(0);
      return run();
    },
  };
  await expect(guarded.signEvent(EVENT, undefined, late)).rejects.toThrow('deferred-bunker-binding-mismatch');
});
