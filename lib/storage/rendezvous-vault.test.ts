/*
 * Leads one vault through accepting, lending, clearing and a damaged record. The steps share a
 * store and build on each other, so their order matters.
 */
import { expect, test } from 'vitest';
import { toBase64url, utf8 } from '../crypto/bytes.ts';
import { newSecretKey, publicKeyOf } from '../crypto/nostr-keys.ts';
import { createMemoryStore } from './memory-store.ts';
import { createRendezvousVault, createRevisionSignal, rendezvousRecordStore } from './rendezvous-vault.ts';

const [identity, device, another] = [1, 2, 3].map(() => publicKeyOf(newSecretKey())) as [string, string, string];
const nonce = new Uint8Array(16).fill(7);

test('one key is kept, only for its identity and device, until it is cleared or a newer one arrives', async () => {
  // This lock runs the work at once, which suffices because the test awaits each call before the
  // next.
  const store = rendezvousRecordStore((_name, work) => work());
  const revision = createRevisionSignal(createMemoryStore(), 'revision');
  const vault = createRendezvousVault(store, revision);
  // Builds a matching envelope and child around a new key. The opener simply returns the child, so
  // 'sealed' is never decrypted. With now at 100 and expiry at 200, the reply has 100 seconds left
  // of the 600 allowed.
  const accept = (index: number, owner = identity) => {
    const secretKey = newSecretKey();
    const rz = publicKeyOf(secretKey);
    const terms = { v: 1, p: owner, d: device, rz, u: 'rendezvous', i: index, n: toBase64url(nonce), e: 200 };
    // The secret comes last because the vault checks the order of the child's fields.
    const child = JSON.stringify({ ...terms, k: toBase64url(secretKey) });
    const context = { identity: owner, device, nonce, now: 100 };
    return vault.accept(JSON.stringify({ ...terms, c: 'sealed' }), context, async () => child);
  };

  const before = revision.current();
  expect(await accept(5)).toMatchObject({ ok: true, receipt: { identity, device, index: 5, expiresAt: 200 } });
  expect(revision.current()).not.toBe(before);
  expect(await accept(5)).toEqual({ ok: false, reason: 'index' });
  // The index would be high enough, but the kept key belongs to another identity.
  expect(await accept(6, another)).toEqual({ ok: false, reason: 'account' });
  expect(await vault.active(identity, another)).toBeNull();

  const lent = await vault.withCurrentChild(identity, device, async (child, isInside, isUnchanged) => {
    expect([child?.receipt.index, isInside(), isUnchanged()]).toEqual([5, true, true]);
    // Plays a change by another window.
    revision.renew();
    expect(isUnchanged()).toBe(false);
    return { child, isInside };
  });
  // The child is the same object as inside, and its key now holds only zeros.
  expect([lent.isInside(), lent.child?.secretKey]).toEqual([false, new Uint8Array(32)]);

  await vault.clear(another);
  expect((await vault.active(identity, device))?.receipt.index).toBe(5);
  await vault.clear(identity);
  expect(await vault.active(identity, device)).toBeNull();

  // An object without the expected fields makes reading throw. accept turns that into a reason and
  // does not overwrite the record.
  await store.inTurn((record) => record.write(utf8('{}')));
  await expect(vault.active(identity, device)).rejects.toThrow('record is invalid');
  expect(await accept(6)).toEqual({ ok: false, reason: 'vault' });
});
