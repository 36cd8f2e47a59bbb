/*
 * Runs both sides of device pairing against each other over a relay in memory, with a clock that
 * moves only when a test passes time. `createRoom` gives each test one room, one code and one
 * person's key, and its `host` and `pair` start the two sides on connections of their own. Two
 * tests at the start check the request format and the digits without a relay.
 */
import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../testing/memory-relay.ts';
import { newSecretKey, publicKeyOf } from '../../crypto/nostr-keys.ts';
import { nowSeconds } from '../../flow/clock.ts';
import { tagValue } from '../../nostr/event.ts';
import { createDeviceCredential, credentialExpiry } from '../credentials/device-credential.ts';
import { localIdentity } from '../credentials/local-identity.ts';
import { ROOM_EVENT_KINDS } from '../kinds.ts';
import { deriveRoom, generateRoomSecret } from '../room-keys.ts';
import { requestDevicePairing } from './pairing-asker.ts';
import events from './pairing-events.json' with { type: 'json' };
import { hostDevicePairing, type PairingHostOptions } from './pairing-host.ts';
import {
  encodePairingGrant,
  encodePairingRequest,
  newPairingCode,
  openPairingRequest,
  pairingDigits,
} from './pairing-wire.ts';

test('reads the events of another implementation, and none that was changed', () => {
  // The stored request was made for exactly this room secret, bytes 0 to 31, and this code, bytes
  // 0xa0 to 0xaf, so neither may change without the events file.
  const room = deriveRoom(Uint8Array.from({ length: 32 }, (_, index) => index));
  const code = Uint8Array.from({ length: 16 }, (_, index) => 0xa0 + index);
  const { pairingRequest } = events;
  expect(openPairingRequest(pairingRequest, room, code)).toBe(pairingRequest.pubkey);
  expect(openPairingRequest(pairingRequest, room, newPairingCode())).toBeNull();
  // The copy keeps its old id and signature, which no longer fit the emptied content.
  expect(openPairingRequest({ ...pairingRequest, content: '' }, room, code)).toBeNull();
  expect(openPairingRequest(pairingRequest, deriveRoom(generateRoomSecret()), code)).toBeNull();
});

test('the digits on both devices belong to one device and one code', () => {
  const [roomId, device] = ['ab'.repeat(32), 'cd'.repeat(32)];
  const digits = pairingDigits(newPairingCode(), roomId, device);
  expect(digits).toMatch(/^\d{4} \d{4} \d{4}$/);
  // Two random codes give the same twelve digits by chance about once in 10^12 runs.
  expect(pairingDigits(newPairingCode(), roomId, device)).not.toBe(digits);
});

function createRoom() {
  const relay = createMemoryRelay();
  const clock = createFakeClock();
  // One hour is less than the twelve hours of a pass, so the room's end decides when the
  // credential expires.
  const endsAt = nowSeconds(clock) + 3600;
  const room = { ...deriveRoom(generateRoomSecret()), endsAt };
  const code = newPairingCode();
  const annSk = newSecretKey();
  const approve = vi.fn(async (_device: string) => true);
  const onPaired = vi.fn();
  const onFailed = vi.fn();
  // The host's `deviceSk` signs only the grant event, while `identity` signs the credential. That
  // is why a random device key will do here.
  const host = (options: Partial<PairingHostOptions> = {}) =>
    hostDevicePairing({
      ...room,
      transport: relay.connect(),
      clock,
      code,
      approve,
      onPaired,
      onFailed,
      deviceSk: newSecretKey(),
      identity: localIdentity(annSk),
      ...options,
    });
  // Each call makes a new device key, so two calls are two devices to the host.
  const pair = (options: { readonly code?: Uint8Array } = {}) =>
    requestDevicePairing({
      ...room,
      transport: relay.connect(),
      clock,
      code,
      deviceSk: newSecretKey(),
      person: publicKeyOf(annSk),
      ...options,
    });
  return { relay, clock, room, code, annSk, approve, onPaired, onFailed, host, pair };
}

test('the new device acts as the person of the link, whoever answers first', async () => {
  const { relay, clock, room, annSk, host, pair, onPaired } = createRoom();
  const mallory = relay.connect();
  let answered = 0;
  mallory.subscribe([{ kinds: [ROOM_EVENT_KINDS.PAIRING_REQUEST] }], async ({ pubkey: devicePubkey }) => {
    const now = nowSeconds(clock);
    // This member has the room key and issues a credential that is right for the room and the
    // device, but signed by a person other than the one in the link.
    const identity = localIdentity(newSecretKey());
    const terms = { identity, devicePubkey, roomId: room.roomId, expiresAt: now + 60, now };
    await mallory.publish(encodePairingGrant(room, await createDeviceCredential(terms), newSecretKey()));
    answered++;
  });
  const paired = pair();
  await clock.pass(0);
  // The wrong grant is out before the host even starts, so the asker must pass over it and keep
  // waiting.
  expect(answered).toBe(1);
  host();
  // The asker repeats its request after two seconds, and the host answers that one.
  await clock.pass(2000);
  const pass = await paired;
  expect(pass.pubkey).toBe(publicKeyOf(annSk));
  expect(credentialExpiry(pass), 'no pass outlives the room').toBe(room.endsAt);
  expect(onPaired).toHaveBeenCalledExactlyOnceWith(tagValue(pass, 'device'));
});

test('a wrong code gets no answer, and the person is asked once about a refused device', async () => {
  const { clock, approve, host, pair } = createRoom();
  approve.mockResolvedValue(false);
  host();
  // The wrong code fails the proof, so the host never asks about that device. The second device
  // has the right code and is refused, and its repeated requests stay unanswered for the whole
  // minute.
  const failures = [pair({ code: newPairingCode() }), pair()].map((waiting) =>
    expect(waiting).rejects.toThrow('pairing timed out'),
  );
  await clock.pass(60_000);
  await Promise.all(failures);
  expect(approve).toHaveBeenCalledOnce();
});

test('one code adds at most 32 devices, and each may ask again', async () => {
  const { relay, clock, room, code, host, onPaired, approve } = createRoom();
  host();
  const transport = relay.connect();
  const devices = Array.from({ length: 33 }, newSecretKey);
  const ask = async (deviceSk: Uint8Array | undefined) => {
    if (!deviceSk) throw new Error('no such device');
    await transport.publish(encodePairingRequest(room, { code, deviceSk, now: nowSeconds(clock) }));
    await clock.pass(1000);
  };
  // One at a time, because the host drops a new device while another is in hand.
  for (const device of devices) await ask(device);
  await ask(devices[0]);
  // The 33rd device is dropped before `approve` is called, which leaves 32 questions. The first
  // device is already approved, so it gets another grant without a question: 32 + 1 = 33.
  expect([approve.mock.calls.length, onPaired.mock.calls.length]).toEqual([32, 33]);
});

test('says when an approved device got no credential', async () => {
  const { relay, clock, host, pair, onPaired, onFailed } = createRoom();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Requests still pass and only the grant is refused, so the failure comes after the approval.
  relay.refuse = ({ kind }) => (kind === ROOM_EVENT_KINDS.PAIRING_GRANT ? { error: new Error('blocked') } : null);
  host();
  const paired = pair();
  await clock.pass(0);
  expect([onPaired.mock.calls.length, onFailed.mock.calls.length]).toEqual([0, 1]);
  relay.refuse = () => null;
  // The approval outlives the failure, so the repeated request gets a new credential.
  await clock.pass(2000);
  await paired;
  expect(onPaired).toHaveBeenCalledOnce();
  warn.mockRestore();
});
