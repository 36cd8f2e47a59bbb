import { expect, test, vi } from 'vitest';
import { createFakeClock, type FakeClock } from '../../testing/fake-clock.ts';
import { nowSeconds } from '../flow/clock.ts';
import type { EventSigner, NostrEvent } from '../nostr/event.ts';
import { createDeviceCredential, credentialExpiry } from '../room/credentials/device-credential.ts';
import { generateDeviceKeys, localIdentity } from '../room/credentials/local-identity.ts';
import { createFixedPass, createRenewedPass } from './device-pass.ts';
import { createSessionHost } from './host/session-host.ts';
import type { SessionContext } from './session-context.ts';
import type { PersonHere } from './session-options.ts';

const HOUR = 3600;
const roomId = 'ab'.repeat(32);
const person = localIdentity(new Uint8Array(32).fill(2));
const device = generateDeviceKeys().pubkey;
const never = new Promise<never>(() => {});

function prepare(options: Partial<PersonHere> = {}, clock: FakeClock = createFakeClock()) {
  const left = new AbortController();
  const context: SessionContext = {
    roomId,
    device,
    clock,
    random: () => 0,
    signal: left.signal,
    live: () => !left.signal.aborted,
    host: createSessionHost(undefined, clock),
  };
  const signEvent = vi.fn<EventSigner['signEvent']>(person.signEvent);
  const onRenewed = vi.fn<(credential: NostrEvent) => void>();
  const identity = { pubkey: person.pubkey, signEvent };
  const pass = createRenewedPass(context, { identity, ...options }, onRenewed);
  return { clock, context, left, signEvent, onRenewed, pass };
}

const credentialFor = (
  clock: FakeClock,
  lifeSeconds: number,
  terms: { roomId?: string; device?: string; seal?: string } = {},
) =>
  createDeviceCredential({
    identity: person,
    devicePubkey: terms.device ?? device,
    roomId: terms.roomId ?? roomId,
    now: nowSeconds(clock),
    expiresAt: nowSeconds(clock) + lifeSeconds,
    ...(terms.seal && { seal: terms.seal }),
  });

test('a credential from an earlier visit is used while it is valid, and otherwise the person signs a new one', async () => {
  const clock = createFakeClock();
  const seal = generateDeviceKeys();
  const cases = [
    { resume: await credentialFor(clock, 600), resumed: true },
    { resume: await credentialFor(clock, 599), resumed: false },
    { resume: await credentialFor(clock, HOUR, { roomId: 'cd'.repeat(32) }), resumed: false },
    { resume: await credentialFor(clock, HOUR, { device: generateDeviceKeys().pubkey }), resumed: false },
    { resume: await credentialFor(clock, HOUR, { seal: seal.pubkey }), resumed: false },
    { resume: await credentialFor(clock, HOUR, { seal: seal.pubkey }), sealKeys: [seal.secretKey], resumed: true },
  ];
  for (const { resumed, ...stored } of cases) {
    const kept: { resume?: NostrEvent; sealKeys?: Uint8Array[] } = {};
    const { pass, signEvent } = prepare(
      {
        ...stored,
        async retainCredential(resume, sealSk) {
          Object.assign(kept, { resume, sealKeys: [sealSk.slice()] });
        },
      },
      clock,
    );
    const credential = await pass.admit();
    expect([credential === stored.resume, signEvent.mock.calls.length]).toEqual([resumed, resumed ? 0 : 1]);
    // the stored credential is enough for the next visit
    if (!resumed) expect(await prepare(kept, clock).pass.admit()).toBe(credential);
  }
});

test('a credential is renewed in the middle of its life, and a signer that fails is asked again a minute later', async () => {
  const { clock, pass, signEvent, onRenewed } = prepare();
  const first = await pass.admit();
  signEvent.mockRejectedValueOnce(new Error('not now'));

  await clock.pass(6 * HOUR * 1000 - 1);
  expect(signEvent).toHaveBeenCalledTimes(1);
  await clock.pass(1);
  expect([signEvent.mock.calls.length, await pass.ensure()]).toEqual([2, first]);
  await clock.pass(60_000);
  const renewed = await pass.ensure();
  expect(onRenewed.mock.calls).toEqual([[renewed]]);
  expect(credentialExpiry(renewed)).toBe(nowSeconds(clock) + 12 * HOUR);
});

test('a credential that storage refuses is offered again, without asking the person again', async () => {
  const offered: NostrEvent[] = [];
  const retainCredential = vi.fn(async (credential: NostrEvent) => {
    offered.push(credential);
    if (offered.length === 1) throw new Error('storage is full');
  });
  const { pass, signEvent } = prepare({ retainCredential });
  await expect(pass.admit()).rejects.toMatchObject({ name: 'CredentialRetentionError', message: 'storage is full' });
  expect(await pass.admit()).toBe(offered[0]);
  expect(offered).toHaveLength(2);
  expect(signEvent).toHaveBeenCalledTimes(1);
});

test('sending after a credential’s end waits for a new one, and says why there is none', async () => {
  const retainCredential = vi.fn(async () => {});
  const { clock, pass, signEvent } = prepare({ retainCredential });
  const first = await pass.admit();
  expect(await pass.ensure()).toBe(first);

  signEvent.mockRejectedValue(new Error('not connected'));
  await clock.pass(12 * HOUR * 1000);
  await expect(pass.ensure()).rejects.toMatchObject({ reason: 'signer', message: 'not connected' });

  signEvent.mockImplementation(person.signEvent);
  retainCredential.mockRejectedValueOnce(new Error('full'));
  await expect(pass.ensure()).rejects.toMatchObject({ reason: 'storage' });
  expect(await pass.ensure()).not.toBe(first);
});

test('callers wait for a slow signer only as long as they choose, and its late answer still counts', async () => {
  const { clock, pass, signEvent, onRenewed } = prepare();
  await pass.admit();
  let answer = () => {};
  signEvent.mockImplementation(
    (event) =>
      new Promise((resolve) => {
        answer = () => resolve(person.signEvent(event));
      }),
  );
  await clock.pass(12 * HOUR * 1000);

  const slow = expect(pass.ensure({ timeoutMs: 5000 })).rejects.toMatchObject({ reason: 'signer-slow' });
  await clock.pass(5000);
  await slow;
  const patient = pass.ensure();
  answer();
  expect(onRenewed.mock.calls).toEqual([[await patient]]);
  expect(signEvent).toHaveBeenCalledTimes(2);
});

test('a credential from another device is used to its end and never renewed', async () => {
  const { clock, context } = prepare();
  const credential = await credentialFor(clock, HOUR);
  const pass = createFixedPass(context, { credential });
  await clock.pass(HOUR * 1000 - 1);
  expect(await pass.ensure()).toBe(credential);
  await clock.pass(1);
  await expect(pass.ensure()).rejects.toMatchObject({ reason: 'cannot-renew' });
});

test('leaving waits for running storage, but not for a signer that may never answer', async () => {
  const silent = prepare();
  silent.signEvent.mockReturnValue(never);
  void silent.pass.admit();
  silent.left.abort();
  await silent.pass.close();

  let stored = () => {};
  const sealSks: Uint8Array[] = [];
  const storing = prepare({
    retainCredential: (_, sealSk) => {
      sealSks.push(sealSk);
      return new Promise<void>((resolve) => {
        stored = resolve;
      });
    },
  });
  const admission = expect(storing.pass.admit()).rejects.toThrow('room admission cancelled');
  await expect.poll(() => sealSks).toHaveLength(1);
  storing.left.abort();
  const closed = vi.fn();
  const closing = storing.pass.close().then(closed);
  await storing.clock.pass(1000);
  expect(closed).not.toHaveBeenCalled();
  stored();
  await Promise.all([closing, admission]);
  expect(sealSks[0]).toEqual(new Uint8Array(32));
});
