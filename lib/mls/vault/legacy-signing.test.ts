/*
 * Runs the older vault through enrolment, signing, consent, the move to the vault with a witness,
 * and the rendezvous secret. `setUp` enrols one device and returns `openWindow`, whose windows
 * share a lock, a signal storage and a database, while each has its own signing object and owner.
 * The tests then change the shared state from a second window, through `withLegacyRecords` or by
 * moving the clock, and check that earlier contexts, replies and records are judged by what holds
 * now.
 */
import { expect, test } from 'vitest';
import { toBase64, toHex } from '../../crypto/bytes.ts';
import { newSecretKey, publicKeyOf, sharedSecret } from '../../crypto/nostr-keys.ts';
import { createLife } from '../../flow/life.ts';
import { localIdentity } from '../../room/credentials/local-identity.ts';
import { createMemoryStore } from '../../storage/memory-store.ts';
import { createRevisionSignal, type RendezvousChild } from '../../storage/rendezvous-vault.ts';
import { createLock } from '../custody/custody-fixture.ts';
import { encodeBinding, person, repeated } from '../formats/formats-fixture.ts';
import { leafBindingDigest } from '../formats/leaf-binding.ts';
import { withLegacyRecords } from './legacy-records.ts';
import { createLegacySigning, type EcdhRequest } from './legacy-signing.ts';
import { createLegacyVault } from './legacy-vault.ts';
import type { LeafBindingSignRequest } from './sign-leaf-binding.ts';
import { createPersonAsked, createVaults, identity, ORIGIN, T } from './vault-fixture.ts';

const refused = (refusal: string) => ({ ok: false, refusal });

/** A browser with the vault of a preview, as two of its windows see it. */
async function setUp() {
  // The random name keeps the records of one test from turning up in another.
  const [name, lock, storage] = [`legacy-${crypto.randomUUID()}`, createLock(), createMemoryStore()];
  const vaults = await createVaults({ isEnrolled: false });
  const now = () => vaults.world.now;
  // Every window reads its signal from the same storage, so a withdrawal in one ends the contexts
  // of the others.
  function openWindow() {
    const signal = createRevisionSignal(storage, 'legacy');
    const signing = createLegacySigning({ lock, now, signal, name });
    const life = createLife();
    return { signing, context: (of = person) => signing.context(ORIGIN, of, life) };
  }
  const { signing, context } = openWindow();
  const enrolled = await signing.enrol(context(), identity);
  if (!enrolled.ok) throw new Error(enrolled.refusal);
  const { device } = enrolled.value;
  const credential = await withLegacyRecords(name, person, async (records) => {
    const kept = (await records.read('device')) as { readonly credential: typeof vaults.credential };
    return kept.credential;
  });

  // Only the operation varies between requests. The request itself ends at T + 60, long before the
  // binding in its body at T + 1000.
  function request(operation: number): LeafBindingSignRequest {
    const body = encodeBinding({ credential, device, expiresAt: T + 1000, homeBox: repeated(9) });
    const digest = toHex(leafBindingDigest(body));
    return { v: 1, operation: toHex(repeated(operation)), body: toBase64(body), digest, expires_at: T + 60 };
  }
  return { vaults, name, signing, context, openWindow, device, request, legacy: createLegacyVault(lock, name) };
}

test('the older vault signs by the same rules, until its device moves to the one with a witness', async () => {
  const { vaults, signing, context, openWindow, device, request, legacy } = await setUp();
  const { asked, ask } = createPersonAsked();
  const signed = await signing.signLeafBindingV1(context(), request(1), ask);
  expect(signed).toMatchObject({ ok: true, value: { device } });
  // This only narrows the type: the expectation before it has already thrown if the signing was
  // refused.
  if (!signed.ok) return;
  expect(signing.acceptSignReply(request(1), signed.value)).toEqual(signed);
  expect(await signing.signLeafBindingV1(context(), request(1), ask)).toEqual(signed);
  expect((await signing.signLeafBindingV1(context(), request(2), ask)).ok).toBe(true);
  // Three calls for two operations have put one question to the person.
  expect(asked).toHaveLength(1);
  const [scope] = asked;
  if (!scope) return;
  expect(await signing.approve(context(), { ...scope, method: 'signBoxRequestV1/1' })).toEqual(refused('malformed'));

  const other = openWindow();
  expect((await other.signing.withdraw(other.context(), scope)).ok).toBe(true);
  // The reply was good a moment ago, but the withdrawal in the other window has ended the context
  // under which it was handed out.
  expect(signing.acceptSignReply(request(1), signed.value)).toEqual(refused('stale'));
  // The permission is given again so that there is one to carry over: the moved record is expected
  // to hold exactly this scope.
  expect((await signing.approve(context(), scope)).ok).toBe(true);

  const { vault, context: inVault } = vaults.openWindow();
  expect(await vault.migrate(inVault(), legacy)).toMatchObject({ ok: true, value: { device } });
  expect(await vaults.record()).toMatchObject({ migrated: true, policy: { approved: [scope] } });
  // These are functions so that each call starts only when the loop reaches it, and its rejection
  // is awaited at once.
  const uses = [
    () => signing.device(context()),
    () => signing.enrol(context(), identity, { replace: true }),
    () => signing.signLeafBindingV1(context(), request(3), ask),
    () => signing.clear(person),
  ];
  for (const use of uses) await expect(use()).rejects.toThrow('This MLS vault has moved to coordinated storage.');
  const ben = localIdentity(newSecretKey());
  // The mark of a move belongs to one persona. Another one in the same database gets an ordinary
  // refusal for want of a device, not an error, and can still enrol.
  expect(await signing.device(context(ben.pubkey))).toEqual(refused('unauthorised'));
  expect((await signing.enrol(context(ben.pubkey), ben)).ok).toBe(true);
});

test('what a preview has signed is known, and what was cleared or damaged is not used', async () => {
  const { name, signing, context, device, request } = await setUp();
  const { asked, ask } = createPersonAsked();
  expect((await signing.signLeafBindingV1(context(), request(1), ask)).ok).toBe(true);
  await withLegacyRecords(name, person, async (records) => {
    const [entry] = (await records.read('journal')) as readonly object[];
    // as earlier programs wrote them, which counted their contexts
    await records.write({ journal: [{ ...entry, generation: 1_048_577, revision: 'another' }] });
  });
  // The stored entry now carries the revision 'another', which is not that of this context, so
  // even the same request is refused, and without a new question to the person.
  expect(await signing.signLeafBindingV1(context(), request(1), ask)).toEqual(refused('stale'));
  expect(asked).toHaveLength(1);

  await withLegacyRecords(name, person, (records) => records.write({ policy: { approved: 'all', revoked: [] } }));
  // The device is still there, but 'all' is no list of scopes. The damage has to surface as an
  // error, since a refusal would look like a persona without a device.
  await expect(signing.device(context())).rejects.toThrow('An MLS vault record is malformed.');
  const installation = await signing.installation();
  // Clearing works on damaged records too, because it removes them without reading them as a whole
  // record. The name of the installation outlives it.
  await signing.clear(person);
  expect(await signing.device(context())).toEqual(refused('unauthorised'));
  expect(await signing.installation()).toBe(installation);
  expect(await signing.enrol(context(), identity)).not.toMatchObject({ value: { device } });
});

test('two people find the same secret by their rendezvous keys, and no other request gets one', async () => {
  const { vaults, signing, context } = await setUp();
  const [ownKey, peerKey] = [newSecretKey(), newSecretKey()];
  const [own, peer] = [publicKeyOf(ownKey), publicKeyOf(peerKey)];
  const receipt = { identity: person, device: peer, rendezvousPubkey: own, index: 0, expiresAt: T + 100 };
  // Each child gets its own copy of the key, because the call wipes what it is given. Without
  // `slice`, the first call would leave `ownKey` as zeros for the later cases.
  const childOf = (identityOf = person): RendezvousChild => ({
    receipt: { ...receipt, identity: identityOf },
    secretKey: ownKey.slice(),
  });
  const request: EcdhRequest = { v: 1, operation: toHex(repeated(1)), peer_rz: peer, expires_at: T + 60 };
  const child = childOf();
  const reply = await signing.rendezvousEcdhV1(context(), request, async () => child);
  // The expected value is computed from the other side, with the peer's secret key and our public
  // key: both ways lead to the same point.
  expect(reply).toMatchObject({ ok: true, value: { own_rz: own, shared_x: toHex(sharedSecret(peerKey, own)) } });
  expect(child.secretKey).toEqual(new Uint8Array(32));
  if (!reply.ok) return;
  expect(signing.acceptEcdhReply(request, reply.value)).toEqual(reply);
  // One second more in `expires_at` makes it another request, to which this reply does not belong.
  expect(signing.acceptEcdhReply({ ...request, expires_at: T + 61 }, reply.value)).toEqual(refused('replay'));
  // A copy with equal fields is not accepted, since pending replies are found by the object
  // itself.
  expect(signing.acceptEcdhReply(request, { ...reply.value })).toEqual(refused('unauthorised'));

  // The key of 64 times 'f' is well-formed hex but no x coordinate on the curve. The last two rows
  // send a good request, and fail because the child belongs to somebody else or is absent.
  const cases: [string, object, RendezvousChild | null][] = [
    ['unsupported', { ...request, v: 2 }, childOf()],
    ['malformed', { ...request, more: 1 }, childOf()],
    ['malformed', { ...request, peer_rz: own }, childOf()],
    ['malformed', { ...request, peer_rz: 'f'.repeat(64) }, childOf()],
    ['malformed', { ...request, expires_at: T + 601 }, childOf()],
    ['expired', { ...request, expires_at: T - 1 }, childOf()],
    ['unauthorised', request, childOf(peer)],
    ['unauthorised', request, null],
  ];
  for (const [refusal, given, source] of cases) {
    const answer = signing.rendezvousEcdhV1(context(), given as EcdhRequest, async () => source);
    expect(await answer, JSON.stringify(given)).toEqual(refused(refusal));
  }
  // The request ends at T + 60 and that second still counts, so T + 61 is the first one that is
  // too late.
  vaults.world.now = T + 61;
  expect(signing.acceptEcdhReply(request, reply.value)).toEqual(refused('expired'));
});
