/*
 * Tests what devices exchange around a call: the descriptor of offered servers, the bell, and the
 * words and records by which people verify each other. Real keys, credentials and signatures are
 * made, and all tests share one room, one fixed time and two devices. Kinds and labels are written
 * out as literals, so a change to the wire format fails here even if sealing and opening still
 * agree with each other.
 */
import { expect, test } from 'vitest';
import { hkdfSha256, sha256 } from '../../crypto/hash.ts';
import { decryptNip44, encryptNip44 } from '../../crypto/nip44.ts';
import { verifyDigest } from '../../crypto/nostr-keys.ts';
import { type NostrEvent, signEvent, tagValue } from '../../nostr/event.ts';
import { createDeviceCredential } from '../credentials/device-credential.ts';
import { generateDeviceKeys, localIdentity } from '../credentials/local-identity.ts';
import { deriveRoom } from '../room-keys.ts';
import { sealCallBell } from './call-bell.ts';
import { type CallDescriptor, openCallDescriptor, sealCallDescriptor } from './call-descriptor.ts';
import { safetyWords, verificationStatus } from './safety-words.ts';

const now = 1_800_000_000;
const { roomId, roomKey } = deriveRoom(new Uint8Array(32).fill(5));
const epoch = { id: roomId, key: roomKey };
const [device, other] = [generateDeviceKeys(), generateDeviceKeys()];
const person = localIdentity(generateDeviceKeys().secretKey);

async function createDescriptor(): Promise<CallDescriptor> {
  const terms = { identity: person, devicePubkey: device.pubkey, roomId, now, expiresAt: now + 600 };
  return {
    device: device.pubkey,
    participant: person.pubkey,
    credential: await createDeviceCredential(terms),
    forwarders: [{ url: 'wss://forwarder.example/', label: 'Attic' }],
    iceServers: [{ urls: ['turn:turn.example'], username: 'ann', credential: 'secret' }],
    updatedAt: now,
  };
}

test('the servers that a device offers arrive, unless another device offers them in its name', async () => {
  const descriptor = await createDescriptor();
  // The policy admits by member list, so passing another list shows that a correctly signed
  // descriptor is still refused when its participant is not a member.
  const open = (event: NostrEvent, members = [person.pubkey]) =>
    openCallDescriptor(event, { roomId, epoch, now, policy: { tier: 'open', members } });
  const sealed = sealCallDescriptor(descriptor, { epoch, deviceSk: device.secretKey });
  expect(open(sealed)).toEqual(descriptor);
  expect(open(sealed, [other.pubkey])).toBeNull();
  // The time is covered by the signature, so changing it after signing breaks the event.
  expect(open({ ...sealed, created_at: now + 1 })).toBeNull();
  // The other device holds the room's key and encloses a genuine credential, so decryption and
  // credential pass. It fails because the event's `pubkey` is not the device named inside.
  expect(open(sealCallDescriptor(descriptor, { epoch, deviceSk: other.secretKey }))).toBeNull();
  const late = { ...descriptor, updatedAt: now + 61 };
  expect(open(sealCallDescriptor(late, { epoch, deviceSk: device.secretKey }))).toBeNull();

  // Sealed by hand, as another program might do it. The forwarder without an address goes and its
  // neighbour stays; the only ICE server has no addresses, which leaves an empty list.
  const odd = { ...descriptor, forwarders: [{ url: '' }, ...descriptor.forwarders], iceServers: [{ urls: [] }] };
  const content = encryptNip44(JSON.stringify(odd), roomKey);
  const event = signEvent({ kind: 20465, created_at: now, tags: [['d', roomId]], content }, device.secretKey);
  expect(open(event)).toEqual({ ...descriptor, iceServers: [] });
});

test('holders of the room’s key can find a bell by its day and check it, and others learn nothing from it', () => {
  // The id is in capitals here and expected in lower case below, both in the content and in the
  // signed statement, because `readCallRecord` converts it before signing.
  const call = { id: 'AB'.repeat(16), since: now - 5 };
  const ring = (createdAt: number, expiresAt?: number) =>
    sealCallBell({ roomId, key: roomKey, deviceSk: device.secretKey, state: 'start', call, createdAt, expiresAt });
  const bell = ring(now);
  const { sig, ...said } = JSON.parse(decryptNip44(bell.content, hkdfSha256(roomKey, 'quendle/v1/call-bell-key')));
  const id = call.id.toLowerCase();
  expect(said).toEqual({ v: 1, state: 'start', call: { id, since: call.since }, device: device.pubkey });
  const statement = ['quendle/v1/call-bell', roomId, 'start', id, call.since, now].join(':');
  expect(verifyDigest(sig, sha256(statement), device.pubkey)).toBe(true);
  expect(bell.pubkey).not.toBe(device.pubkey);

  const day = (event: NostrEvent) => tagValue(event, 'd');
  expect(day(bell)).toMatch(/^[0-9a-f]{32}$/);
  // `now` is 08:00 UTC, so a minute later falls on the same day and gives the same tag, while
  // 86,400 seconds later is the next day.
  expect([day(ring(now + 60)), day(ring(now + 86_400))].map((each) => each === day(bell))).toEqual([true, false]);
  // The earlier end wins: the bell's own 120 seconds, or the caller's 30.
  expect([bell, ring(now, now + 30)].map((event) => tagValue(event, 'expiration'))).toEqual([
    String(now + 120),
    String(now + 30),
  ]);
  // The id has two digits instead of 32. A `since` of 0 would be accepted, so the id alone causes
  // the error.
  const malformed = { roomId, key: roomKey, deviceSk: device.secretKey, createdAt: now, call: { id: 'ab', since: 0 } };
  expect(() => sealCallBell({ ...malformed, state: 'end' })).toThrow('call bell: malformed call');
});

test('two people see the same six words, and no other member does', () => {
  const [a, b] = ['a1'.repeat(32), 'b2'.repeat(32)];
  const words = safetyWords(roomKey, a, b);
  // Neither the order of the two people nor the case of their keys may change the words, as each
  // device names itself and the other in its own way.
  expect(safetyWords(roomKey, b.toUpperCase(), a)).toEqual(words);
  expect([...words]).toEqual([
    [a, 'unfold gentle supply'],
    [b, 'lunchbox electron orient'],
  ]);
  // The words of `a` depend on the partner too, so they cannot be reused from one pair to another.
  expect(safetyWords(roomKey, a, 'c3'.repeat(32)).get(a)).not.toBe(words.get(a));
  expect(() => safetyWords(roomKey, a, a.toUpperCase())).toThrow('cannot verify against itself');
  expect(() => safetyWords(roomKey.subarray(1), a, b)).toThrow('needs the 32-byte room key');
});

test('a new key under a known name is a warning', () => {
  const records = [
    { participant: 'a1', name: 'Ann', verifiedAt: 5 },
    { participant: 'b2', name: 'ann ', verifiedAt: 7 },
    { participant: 'c3', name: '', verifiedAt: 9 },
  ];
  // A known key counts as verified even under a new name.
  expect(verificationStatus(records, 'A1', 'Zoe')).toEqual({ status: 'verified', verifiedAt: 5 });
  // Both 'Ann' and 'ann ' match here, and the answer is the record verified at 7, not the one at
  // 5.
  expect(verificationStatus(records, 'd4', ' ANN')).toEqual({ status: 'key-changed', verifiedAt: 7, expected: 'b2' });
  // the first letter is Cyrillic
  expect(verificationStatus(records, 'd4', 'Аnn.')).toMatchObject({ status: 'key-changed', expected: 'b2' });
  // A blank name must not match the record whose name is empty, or nameless members would cause
  // false warnings.
  expect(verificationStatus(records, 'd4', ' ')).toEqual({ status: 'unknown' });
  expect(verificationStatus(records, 'd4', 'Ben')).toEqual({ status: 'unknown' });
});
