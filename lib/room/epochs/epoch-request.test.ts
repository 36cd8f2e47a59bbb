import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../testing/memory-relay.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { nowSeconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { Transport } from '../../nostr/transport.ts';
import { generateDeviceKeys } from '../credentials/local-identity.ts';
import { eventSender } from '../credentials/seal-keys.ts';
import { KINDS } from '../kinds.ts';
import { deriveRoom } from '../room-keys.ts';
import { requestRoomEpoch } from './epoch-asker.ts';
import { type EpochHostOptions, hostRoomEpoch } from './epoch-host.ts';
import {
  decodeEpochGrant,
  decodeEpochRequest,
  type EpochGrant,
  encodeEpochGrant,
  encodeEpochRequest,
} from './epoch-request-wire.ts';
import { authority, authorityKeys, bytesFrom, createMember, type Member, roomId, roomKey } from './epochs-fixture.ts';
import { epochRequestAdmission } from './introduction.ts';
import { decodeMemberEpochRequest, encodeMemberEpochRequest } from './member-epoch-wire.ts';
import { recentPastEpochs } from './past-epochs.ts';
import { RequestRateLimiter } from './request-rate-limiter.ts';

const current = { epoch: 3, secret: bytesFrom(32) };
const eve = 'ee'.repeat(32);

function createRoom(changes: Partial<EpochHostOptions> = {}) {
  const clock = createFakeClock();
  const relay = createMemoryRelay();
  const past = [0, 1, 2].map((epoch) => ({ epoch, secret: bytesFrom(epoch), leftAt: nowSeconds(clock) - 60 }));
  const host = hostRoomEpoch({
    transport: relay.connect(),
    clock,
    random: () => 0.5,
    roomId,
    roomKey,
    authoritySk: authorityKeys.secretKey,
    current: () => current,
    removed: () => new Set(),
    known: () => false,
    closed: () => false,
    past: () => past,
    credentialFor: () => null,
    ...changes,
  });
  const request = ({ device, seal, credential }: Member, more: object = {}) => {
    const keys = { deviceSk: device.secretKey, sealSks: () => [seal.secretKey], credential };
    const answer = requestRoomEpoch({
      transport: relay.connect(),
      clock,
      roomId,
      roomKey,
      authority,
      ...keys,
      ...more,
    });
    answer.catch(() => {}); // the test looks at the result only after time has passed
    return answer;
  };
  const grants = () => relay.events.filter(({ kind }) => kind === KINDS.EPOCH_GRANT);
  return { clock, relay, past, host, request, grants, member: () => createMember(nowSeconds(clock)) };
}

test('a device that holds the room secret gets the current epoch and the latest ones before it', async () => {
  const { clock, past, request, grants, member } = createRoom({ members: () => [eve] });
  const answer = request(await member());
  await clock.pass(10_000);
  expect(await answer).toEqual({ ...current, removed: [], members: [eve], passed: past.slice(1) });
  expect(grants()).toHaveLength(1);
});

test('an answer can be sealed by a key that is thrown away afterwards', async () => {
  const { clock, request, grants, member } = createRoom({ oneTimeSender: true });
  const answer = request(await member());
  await clock.pass(10_000);
  expect(await answer).toMatchObject(current);
  const [grant] = grants();
  expect(grant?.pubkey).toBe(authority);
  expect(grant && eventSender(grant)).not.toBe(authority);
});

test('an answer that could not be sent is sent again, though the request arrives only once', async () => {
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const publish = vi.fn<(event: NostrEvent) => Promise<unknown>>(async () => {});
  publish.mockRejectedValueOnce(new Error('offline')).mockResolvedValueOnce({ held: true });
  let deliver = (_event: NostrEvent) => {};
  const subscribe: Transport['subscribe'] = (_filters, onEvent) => {
    deliver = onEvent;
    return () => {};
  };
  const { clock, member } = createRoom({ transport: { publish, subscribe } });
  const { device, credential } = await member();
  const now = nowSeconds(clock);
  const request = encodeEpochRequest({ roomId, roomKey, authority, deviceSk: device.secretKey, credential, now });
  deliver(request);
  for (const answers of [1, 2, 3, 3]) {
    await clock.pass(5000);
    expect(publish).toHaveBeenCalledTimes(answers);
  }
  expect(warned).toHaveBeenCalledTimes(2);
  warned.mockRestore();
});

test('a device gets the key however many people were removed, with all members and those who were removed last', async () => {
  const people = Array.from({ length: 1000 }, (_, index) => (index + 1).toString(16).padStart(64, '0'));
  const [members, removed] = [people.slice(0, 300), people.slice(300).reverse()];
  const room = createRoom({ members: () => members, removed: () => new Set(removed), known: () => true });
  const answer = room.request(await room.member());
  await room.clock.pass(2000);
  expect(await answer).toMatchObject({ ...current, members });
  expect((await answer).removed).toEqual(removed.slice(0, (await answer).removed.length).reverse());
  expect((await answer).removed.length).toBeGreaterThan(250);
});

test('removed people, and people who are unknown after a removal, get no key', async () => {
  const removed = new Set<string>();
  const known = new Set<string>();
  let closed = false;
  const onUnknownAsking = vi.fn();
  const { clock, request, grants, member } = createRoom({
    removed: () => removed,
    known: (participant) => known.has(participant),
    closed: () => closed,
    onUnknown: onUnknownAsking,
  });
  const [ann, ben] = [await member(), await member()];
  removed.add(ben.participant);

  const refused = request(ben);
  const onUnknown = vi.fn();
  const waiting = request(ann, { onUnknown });
  await clock.pass(8000);
  await expect(refused).rejects.toThrow('you were removed from this room');
  expect(onUnknown).toHaveBeenCalledOnce();
  expect(onUnknownAsking).toHaveBeenCalledOnce();
  expect(onUnknownAsking.mock.calls[0]?.[0]).toMatchObject({ participant: ann.participant, device: ann.device.pubkey });
  expect(grants()).toHaveLength(2);

  // the person is admitted while the device still asks
  known.add(ann.participant);
  await clock.pass(8000);
  expect(await waiting).toMatchObject({ ...current, removed: [ben.participant] });

  const stranger = request(await member());
  await clock.pass(30_000);
  await expect(stranger).rejects.toThrow('nobody in this room has let you in yet');
  closed = true;
  const late = request(ann);
  await clock.pass(8000);
  await expect(late).rejects.toThrow('this room has been closed');
});

test('says when the keeper does not answer', async () => {
  const { clock, relay, host, request, member } = createRoom();
  host.close();
  const answer = request(await member());
  await clock.pass(30_000);
  await expect(answer).rejects.toThrow('the room has moved to a newer epoch and its keeper is not answering');
  const sent = relay.events.length;
  await clock.pass(10_000);
  expect(relay.events).toHaveLength(sent);
});

test('a request is valid only from a device with a credential and the room’s key, and only for a while', async () => {
  const now = 1_800_000_000;
  const two = Uint8Array.from({ length: 32 }, (_, index) => (index === 31 ? 2 : 0));
  const one = two.map((byte) => byte / 2);
  const known = { roomKey, roomId, authority: publicKeyOf(one), device: publicKeyOf(two), createdAt: now };
  expect(epochRequestAdmission(known)).toBe('cfea70f34c3a23afafa629071a9a65a3b1b36994790ec99665cbc3f29f1e7743');

  const { device, credential, participant } = await createMember(now);
  const request = { roomId, roomKey, authority, deviceSk: device.secretKey, credential, now };
  const room = { roomId, roomKey, authoritySk: authorityKeys.secretKey };
  const read = (changes: object = {}, check: object = {}) =>
    decodeEpochRequest(encodeEpochRequest({ ...request, ...changes }), { ...room, now, ...check });
  expect(read()).toMatchObject({ device: device.pubkey, participant });
  expect(read({}, { now: now + 90 })).not.toBeNull();
  expect(read({}, { now: now + 91 })).toBeNull();
  expect(read({ roomKey: deriveRoom(bytesFrom(1)).roomKey })).toBeNull();
  expect(read({ deviceSk: generateDeviceKeys().secretKey })).toBeNull();
  expect(read({}, { policy: { tier: 'open', members: [eve] } })).toBeNull();
});

test('the authority reads what the asking person is called, and removed people, who have the room’s first key as well, do not', async () => {
  const now = 1_800_000_000;
  const { device, credential } = await createMember(now);
  const asking = { roomId, authority, roomKey, deviceSk: device.secretKey, credential, name: ' Ann\u200b ', now };
  const check = { roomId, authority, roomKey, now };
  const { secretKey: authoritySk } = authorityKeys;
  expect(decodeEpochRequest(encodeEpochRequest(asking), { ...check, authoritySk })?.name).toBe('Ann');
  const toMembers = decodeMemberEpochRequest(encodeMemberEpochRequest({ ...asking, have: 0, seen: [] }), check);
  expect([toMembers?.device, toMembers?.name]).toEqual([publicKeyOf(device.secretKey), undefined]);
});

test('a grant is read as a whole, except for a damaged list of older epochs', async () => {
  const now = 1_800_000_000;
  const { device, seal, credential } = await createMember(now);
  const request = 'ab'.repeat(32);
  const grant: EpochGrant = { ...current, removed: [eve], members: null, passed: [] };
  const write = (changes: Partial<EpochGrant>) =>
    encodeEpochGrant({
      roomId,
      authoritySk: authorityKeys.secretKey,
      device: device.pubkey,
      request,
      credential,
      now,
      answer: { ...grant, ...changes },
    });
  const keys = {
    roomId,
    authority,
    deviceSk: device.secretKey,
    sealSks: [seal.secretKey],
    requests: [eve, request],
    now,
  };
  expect(decodeEpochGrant(write({}), keys)).toEqual(grant);
  expect(decodeEpochGrant(write({ epoch: 0 }), keys)).toEqual({ ...grant, epoch: 0, secret: null });
  expect(decodeEpochGrant(write({}), { ...keys, requests: [eve] })).toBeNull();
  expect(decodeEpochGrant(write({}), { ...keys, sealSks: [] })).toBeNull();
  expect(decodeEpochGrant(write({}), { ...keys, authority: eve })).toBeNull();

  const passed = (epoch: number) => ({ epoch, secret: bytesFrom(epoch), leftAt: now });
  expect(() => write({ passed: [passed(3)] })).toThrow('a passed epoch comes after epoch 0 and before the one granted');
  expect(() => write({ passed: [passed(2), passed(2)] })).toThrow('a passed epoch is listed once');
  expect(() => write({ secret: null })).toThrow('epoch secret must be 32 bytes');
});

test('of the older epochs, the newest sixteen from the last 30 days are sent', () => {
  const now = 1_800_000_000;
  const entries = Array.from({ length: 20 }, (_, epoch) => ({ epoch, secret: bytesFrom(0), leftAt: now - 2_592_000 }));
  const old = { epoch: 30, secret: bytesFrom(0), leftAt: now - 2_592_001 };
  const again = { epoch: 19, secret: bytesFrom(9), leftAt: now };
  const newestFirst = Array.from({ length: 16 }, (_, index) => entries[19 - index]);
  expect(recentPastEpochs([old, ...entries, again], now)).toEqual(newestFirst);
});

test('repeated requests do not make the authority refuse each time', () => {
  const limiter = new RequestRateLimiter({ perMinute: 2, capacity: 2 });
  const answers = [
    ['ann', 0, true],
    ['ann', 59, false],
    ['ann', 60, true],
    ['ben', 61, true],
    ['cat', 62, false], // the third one within a minute
    ['cat', 120, true],
    ['ann', 121, true], // forgotten, because it was answered first of three
  ] as const;
  for (const [key, now, allowed] of answers) expect(limiter.allow(key, key === 'ann' ? 60 : 3600, now)).toBe(allowed);
});
