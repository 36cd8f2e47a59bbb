/*
 * Checks the signing of leaf bindings through a whole vault: how often the person is asked, which
 * answers come from the journal, and which changes or bad requests lead to which refusal. Each
 * test calls setUp for a vault of its own, with one open window and a builder of requests. Some
 * open a second window on the same vault, to change the policy while the first is at work.
 */
import { expect, test } from 'vitest';
import { fromHex, toBase64, toHex } from '../../crypto/bytes.ts';
import { verifyDigest } from '../../crypto/nostr-keys.ts';
import { device, encodeBinding, repeated } from '../formats/formats-fixture.ts';
import { leafBindingDigest } from '../formats/leaf-binding.ts';
import type { LeafBindingSignRequest } from './sign-leaf-binding.ts';
import { createPersonAsked, createVaults, T } from './vault-fixture.ts';

const refused = (refusal: string) => ({ ok: false, refusal });

async function setUp() {
  const vaults = await createVaults();
  const { credential } = vaults;
  /** What the engine asks for: a leaf with its records in the home box. */
  function request(operation: number, { homeBox = 9, of = device, expiresAt = T + 1000 } = {}): LeafBindingSignRequest {
    const body = encodeBinding({ credential, device: of, expiresAt, homeBox: repeated(homeBox) });
    // The digest is computed from this very body, so a test that swaps one of the two gets a pair
    // that does not match.
    const digest = toHex(leafBindingDigest(body));
    return { v: 1, operation: toHex(repeated(operation)), body: toBase64(body), digest, expires_at: T + 60 };
  }
  return { ...vaults, ...vaults.openWindow(), request };
}

test('the person is asked once for each home box', async () => {
  const { vault, context, request, openWindow } = await setUp();
  const { asked, ask } = createPersonAsked();
  const first = request(1);
  const signed = await vault.signLeafBindingV1(context(), first, ask);
  if (!signed.ok) throw new Error(signed.refusal);
  expect(verifyDigest(signed.value.signature, fromHex(first.digest), device)).toBe(true);
  expect(vault.acceptSignReply(first, signed.value)).toEqual(signed);
  // The reply belongs to operation 1; for another request it counts for nothing.
  expect(vault.acceptSignReply(request(2), signed.value)).toEqual(refused('replay'));
  // A copy with equal fields is not enough: the reply must be the object that was handed out.
  expect(vault.acceptSignReply(first, { ...signed.value })).toEqual(refused('unauthorised'));

  // the same request has the same answer
  expect(await vault.signLeafBindingV1(context(), first, ask)).toEqual(signed);
  // Operation 2 has no journal entry, but the approval for this home box was stored with the first
  // signature, so nobody is asked.
  expect((await vault.signLeafBindingV1(context(), request(2), ask)).ok).toBe(true);
  expect(asked).toMatchObject([{ device, homeBox: toHex(repeated(9)) }]);
  expect((await vault.signLeafBindingV1(context(), request(3, { homeBox: 8 }), ask)).ok).toBe(true);
  expect(asked.length).toBe(2);

  // another window takes the permission back: signatures that were not used yet count for nothing
  const other = openWindow();
  const [scope] = asked;
  if (scope) await other.vault.withdraw(other.context(), scope);
  expect(vault.acceptSignReply(first, signed.value)).toEqual(refused('stale'));
  // The journal still holds this request under the earlier revision, so it is not signed again. A
  // new operation is, after a new question.
  expect(await vault.signLeafBindingV1(context(), first, ask)).toEqual(refused('stale'));
  expect((await vault.signLeafBindingV1(context(), request(4), ask)).ok).toBe(true);
  expect(asked.length).toBe(3);
});

test('a refusal holds for its request, and silence is a refusal', async () => {
  const { vault, context, request, record } = await setUp();
  const { asked, ask } = createPersonAsked('deny');
  for (let times = 0; times < 2; times++) {
    expect(await vault.signLeafBindingV1(context(), request(1), ask)).toEqual(refused('denied'));
  }
  expect(asked.length).toBe(1);
  const failing = () => Promise.reject(new Error('The dialog has closed.'));
  expect(await vault.signLeafBindingV1(context(), request(2), failing)).toEqual(refused('denied'));
  expect((await record())?.policy.approved).toEqual([]);
  // The operation is the same and so finds the old entry, whose deadline was T + 60.
  const changed = { ...request(1), expires_at: T + 61 };
  expect(await vault.signLeafBindingV1(context(), changed, ask)).toEqual(refused('replay'));
});

test('changes that happen while the person is asked are noticed', async () => {
  const { vault, context, request, openWindow, credential, reopen, world } = await setUp();
  const during = (change: () => unknown) => async () => {
    await change();
    return 'approve' as const;
  };
  const other = openWindow();
  const revoke = () => other.vault.revokeCredential(other.context(), credential.id);
  expect(await vault.signLeafBindingV1(context(), request(1), during(reopen))).toEqual(refused('stale'));
  const late = () => {
    world.now += 61;
  };
  expect(await vault.signLeafBindingV1(context(), request(2), during(late))).toEqual(refused('expired'));
  // Requests are built from T and not from the clock, so the clock has to go back for the next
  // one.
  world.now = T;
  expect(await vault.signLeafBindingV1(context(), request(3), during(revoke))).toEqual(refused('stale'));
  // This context is made after the revocation, so the refusal names the revocation itself.
  expect(await vault.signLeafBindingV1(context(), request(4), during(revoke))).toEqual(refused('revoked'));
});

test('the device signs no other request', async () => {
  const { vault, context, request, world } = await setUp();
  const { asked, ask } = createPersonAsked();
  const good = request(1);
  // The leading space is one that atob ignores, so only encoding the bytes again tells the two
  // texts apart. The body of 10,840 characters is four longer than the longest allowed, and T +
  // 601 is one second beyond the furthest deadline.
  const cases: [string, unknown][] = [
    ['unsupported', { ...good, v: 2 }],
    ['malformed', { ...good, more: 1 }],
    ['malformed', [good]],
    ['malformed', { ...good, body: `${good.body.slice(0, -1)}` }],
    ['malformed', { ...good, body: ` ${good.body}` }],
    ['malformed', { ...good, body: '' }],
    ['malformed', { ...good, body: 'A'.repeat(10_840) }],
    ['malformed', { ...good, digest: request(1, { homeBox: 8 }).digest }],
    ['malformed', { ...good, expires_at: T + 601 }],
    ['expired', { ...good, expires_at: T - 1 }],
    ['expired', request(1, { expiresAt: T })],
    ['unauthorised', request(1, { of: toHex(repeated(9)) })],
  ];
  for (const [refusal, given] of cases) {
    const signed = vault.signLeafBindingV1(context(), given as LeafBindingSignRequest, ask);
    expect(await signed, JSON.stringify(given).slice(0, 99)).toEqual(refused(refusal));
  }
  // All of them fail at the first look, before any question.
  expect(asked).toEqual([]);

  const signed = await vault.signLeafBindingV1(context(), good, ask);
  world.now = T + 61;
  expect(signed.ok && vault.acceptSignReply(good, signed.value)).toEqual(refused('expired'));
});
