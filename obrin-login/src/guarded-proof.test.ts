/*
 * Tests login proofs made under a caller's boundary, and the discovery of an extension that may
 * change while it is asked. The boundaries here are small objects that pass the work on, change
 * something first, or skip a step. Each failure is told by its message, so a case cannot pass by
 * failing for another reason.
 */
import { expect, test, vi } from 'vitest';
import { fromHex } from '../../lib/crypto/bytes.ts';
import { signEvent, type UnsignedEvent } from '../../lib/nostr/event.ts';
import { createFakeClock } from '../../testing/fake-clock.ts';
import { checkGuardedProof, createGuardedSession } from './guarded-proof.ts';
import { createLocalSignerFromNsec } from './local-signer.ts';
import { APART, fakeExtension, PUBKEY_1, SECRET_1 } from './login-fixture.ts';
import { discoverNip07Signer, discoverPinnedNip07Signer, type Nip07DiscoveryBoundary } from './nip07-discovery.ts';
import type { Signer } from './signer.ts';

const clock = createFakeClock();
/**
 * Names no challenge, so each proof makes its own, and that too goes through the boundary.
 */
const REQUEST = { appName: 'Quendle', origin: APART.origin, clock };
/**
 * The smallest boundary that keeps the rules: it runs the effect once and gives back its result.
 */
const through = { start: <T>(run: () => Promise<T>) => run() };
const discovery: Nip07DiscoveryBoundary = {
  discoveryPreflightBoundary: 1,
  // `prepare` has to finish before `run`; the test of a changing extension shows both ways of
  // breaking this.
  async start(prepare, run) {
    await prepare();
    return run();
  },
};

test('a login proof under the caller’s eyes needs a signer that asks for each use and stays the same', async () => {
  const local = createLocalSignerFromNsec(SECRET_1);
  const session = await createGuardedSession(local, REQUEST, through);
  expect(session).toMatchObject({ pubkey: PUBKEY_1, signer: local, authEvent: { kind: 21236 } });
  expect(Object.isFrozen(session)).toBe(true);

  // A copy that can be written to, so the change does not touch `local`, which the other cases
  // still use.
  const changing: { -readonly [Field in keyof Signer]: Signer[Field] } = { ...local };
  const change = {
    // The check before `boundary.start` still passes. The key changes then, and the check inside
    // the callback throws before the effect runs.
    start<T>(run: () => Promise<T>) {
      changing.pubkey = 'ab'.repeat(32);
      return run();
    },
  };
  // Drops the boundary it is given. The signature is good, but the count of uses stays at 0.
  const silent: Signer = { ...local, signEvent: (event) => local.signEvent(event) };
  const restamping: Signer = {
    ...local,
    // Signs a moment one second later than asked: a valid event, but not the one in the template.
    signEvent: (event, signal, boundary) =>
      local.signEvent({ ...event, created_at: event.created_at + 1 }, signal, boundary),
  };
  for (const [signer, boundary, failure] of [
    [changing, change, 'login-signer-changed'],
    [silent, through, 'signer-effect-boundary-not-used'],
    [restamping, through, 'auth-event-invalid: guarded-proof-template'],
  ] as const) {
    await expect(createGuardedSession(signer, REQUEST, boundary), failure).rejects.toThrow(failure);
  }
});

test('a signer’s answer counts only as plain data', () => {
  const template: UnsignedEvent = { kind: 21236, created_at: 5, tags: [['app', 'x']], content: '' };
  const signed = signEvent(template, fromHex(SECRET_1));
  expect(checkGuardedProof(signed, template, PUBKEY_1)).toEqual(signed);
  // The getter gives the right signature and is refused all the same, since it could answer
  // differently at the next reading.
  const computed = Object.defineProperty({ ...signed }, 'sig', { get: () => signed.sig });
  // The others are an object that only inherits its fields, one with a tag of three entries where
  // two were asked for, a list, and null.
  for (const answer of [computed, Object.create(signed), { ...signed, tags: [['app', 'x', 'y']] }, [signed], null]) {
    expect(() => checkGuardedProof(answer, template, PUBKEY_1)).toThrow('guarded-proof-template');
  }
});

test('an extension that changes while it is asked is no signer', async () => {
  const host: { nostr: object } = { nostr: fakeExtension() };
  expect(await discoverNip07Signer(host, clock, through)).toMatchObject({ pubkey: PUBKEY_1 });
  const replaced: Nip07DiscoveryBoundary = {
    discoveryPreflightBoundary: 1,
    // Changes the extension between preparing and running. The new one is a different object, and
    // that is what counts.
    async start(prepare, run) {
      await prepare();
      host.nostr = fakeExtension();
      return run();
    },
  };
  await expect(discoverNip07Signer(host, clock, replaced)).rejects.toThrow('nip07-discovery-provider-changed');
  // Runs without preparing, so there is no earlier state to compare the extension with.
  const hasty: Nip07DiscoveryBoundary = { discoveryPreflightBoundary: 1, start: (_prepare, run) => run() };
  await expect(discoverNip07Signer(host, clock, hasty)).rejects.toThrow('nip07-discovery-not-prepared');
});

test('a pinned signer goes on with what the extension offered at first', async () => {
  const nostr = fakeExtension();
  // Set before discovery, so the spy is the function the pinned signer takes hold of.
  const first = vi.spyOn(nostr, 'signEvent');
  const [pinned, following] = await Promise.all([
    discoverPinnedNip07Signer({ nostr }, clock, discovery),
    discoverNip07Signer({ nostr }, clock, discovery),
  ]);
  const later = vi.fn(fakeExtension().signEvent);
  // Replaced after both were discovered. The pinned signer still calls the first function, and the
  // other one looks it up on the extension and calls the new one.
  nostr.signEvent = later;
  const event = { kind: 1, created_at: 0, tags: [], content: '' };
  await pinned.signEvent(event);
  expect([first.mock.calls.length, later.mock.calls.length, pinned.pinnedProviderCalls]).toEqual([1, 0, 1]);
  await following.signEvent(event);
  expect(later).toHaveBeenCalledOnce();
  // The pinned signer cannot be written to, so assigning to it throws.
  expect(() => Object.assign(pinned, { pubkey: '' })).toThrow();
});
