/*
 * Tests that a roster entry survives sealing and opening, and that doubtful ones are refused or
 * trimmed. An entry travels either in an event signed by the device itself, or in an envelope
 * whose outer event has another key and whose device signature lies inside the encrypted content.
 * One good entry is built before the tests, and each case changes a single aspect or a few fields
 * of it. Identity, place, time and signature faults must give null, while faulty optional fields
 * vanish and leave the rest intact.
 */
import { beforeAll, expect, test } from 'vitest';
import { sha256 } from '../../crypto/hash.ts';
import { encryptNip44 } from '../../crypto/nip44.ts';
import { signDigest } from '../../crypto/nostr-keys.ts';
import { type NostrEvent, signEvent } from '../../nostr/event.ts';
import { createDeviceCredential } from '../credentials/device-credential.ts';
import { generateDeviceKeys, localIdentity } from '../credentials/local-identity.ts';
import { deriveEpoch } from '../room-keys.ts';
import type { RosterEntry } from './roster-entry.ts';
import { openRosterEntry, sealRosterEntry } from './roster-event.ts';

const now = 1_800_000_000;
const secret = new Uint8Array(32).fill(5);
/**
 * The present epoch is 3, while the room's id comes from epoch 0. As the two ids differ, code that
 * confuses them fails these tests.
 */
const epoch = deriveEpoch({ secret, epoch: 3 });
const roomId = deriveEpoch({ secret, epoch: 0 }).id;
const [device, other] = [generateDeviceKeys(), generateDeviceKeys()];
const personSk = generateDeviceKeys().secretKey;
const person = localIdentity(personSk);
let entry: RosterEntry;

beforeAll(async () => {
  const terms = { identity: person, devicePubkey: device.pubkey, roomId, now, expiresAt: now + 600 };
  entry = {
    participant: person.pubkey,
    device: device.pubkey,
    credential: await createDeviceCredential(terms),
    sid: '0a1b2c3d',
    updatedAt: now,
    tracks: [{ trackId: 'one', role: 'camera', muted: true }],
    claims: new Map([['mic', now]]),
    name: 'Ann',
    nameAt: now * 1000,
    call: { id: 'ab'.repeat(16), since: now - 5 },
  };
});

const open = (event: NostrEvent) => openRosterEntry(event, { roomId, epoch, now, readImage: () => null });

type Wire = Record<string, unknown>;
/**
 * `JSON.stringify` turns a Map into `{}`, so the claims become a plain object first, which
 * `readRosterEntry` expects.
 */
const wireEntry = (changes: Wire = {}): Wire => ({ ...entry, claims: Object.fromEntries(entry.claims), ...changes });

/** An event as any other program could write it. */
function eventOf(content: Wire, changes: Partial<NostrEvent> = {}, signer = device.secretKey): NostrEvent {
  // `content` is set after `changes` are spread, so a case can replace kind, time or tags but not
  // the encrypted content.
  const event = { kind: 20461, created_at: now, tags: [['d', epoch.id]], ...changes };
  return signEvent({ ...event, content: encryptNip44(JSON.stringify(content), epoch.key) }, signer);
}

/** The form that hides the device from relays. */
function envelopeOf(content: Wire, changes: Wire = {}, signer = device.secretKey): NostrEvent {
  // The signature covers the body as the exact string that is sent. Signing a newly serialised
  // object could fail on a mere difference in key order.
  const body = JSON.stringify(content);
  const statement = ['quendle/v1/roster-envelope-2', roomId, epoch.id, other.pubkey, now, body].join(':');
  const sig = signDigest(sha256(statement), signer);
  // `other` stands in for the outer key and is named in the signed statement, which ties the body
  // to this event. `changes` come after signing, so they alter the envelope but not what was
  // signed.
  return eventOf({ v: 2, body, sig, ...changes }, {}, other.secretKey);
}

test('a device’s entry arrives unchanged in either form', () => {
  const sealed = sealRosterEntry(entry, { epoch, deviceSk: device.secretKey, expiresAt: now + 60 });
  expect(open(sealed)).toEqual(entry);
  expect(sealed.tags).toEqual([
    ['d', epoch.id],
    ['expiration', String(now + 60)],
  ]);
  expect(open(envelopeOf(wireEntry()))).toEqual(entry);
  // Exactly 60 seconds ahead is still accepted; the table below has 61 refused.
  expect(open(eventOf(wireEntry({ updatedAt: now + 60 })))?.updatedAt).toBe(now + 60);
});

// Each event is made by a function because the table is built before `beforeAll` has filled
// `entry`. In the first case the entry names the right device but another one signs; in the second
// the signer names itself, but the credential is for a different device. In the last, the body
// says `now - 1` while the envelope was signed for `now`.
test.each<[string, () => NostrEvent]>([
  ['signed by another device', () => eventOf(wireEntry(), {}, other.secretKey)],
  ['a device for which no person has signed', () => eventOf(wireEntry({ device: other.pubkey }), {}, other.secretKey)],
  ['another person’s credential', () => eventOf(wireEntry({ participant: other.pubkey }))],
  ['the far future', () => eventOf(wireEntry({ updatedAt: now + 61 }))],
  ['another epoch', () => eventOf(wireEntry(), { tags: [['d', roomId]] })],
  ['two places', () => eventOf(wireEntry(), { tags: [epoch.id, epoch.id].map((id) => ['d', id]) })],
  ['a place with more to it', () => eventOf(wireEntry(), { tags: [['d', epoch.id, 'more']] })],
  [
    'an end that is no number',
    () =>
      eventOf(wireEntry(), {
        tags: [
          ['d', epoch.id],
          ['expiration', '007'],
        ],
      }),
  ],
  ['changed on the way', () => ({ ...eventOf(wireEntry()), created_at: now + 1 })],
  ['an unknown envelope', () => envelopeOf(wireEntry(), { v: 1 })],
  ['an envelope with more in it', () => envelopeOf(wireEntry(), { more: true })],
  ['an envelope that another device signed', () => envelopeOf(wireEntry(), {}, other.secretKey)],
  ['an envelope of another time', () => envelopeOf(wireEntry({ updatedAt: now - 1 }))],
])('no entry is accepted because of %s', (_name, event) => expect(open(event())).toBeNull());

test('malformed fields that are not needed are left out, and the rest stays', () => {
  const camera = (trackId: unknown, more: Wire = {}) => ({ trackId, role: 'camera', ...more });
  // Most values miss by one step: nine digits in `sid`, 30 in the call's id, 61 seconds ahead
  // where 60 is the limit. The first track has a number as its id, so 'a' is the first valid
  // camera and 'b' is dropped as a second one. `requestReceipts` and `zap` are well formed, but
  // are read only from an agent.
  const odd = wireEntry({
    sid: '0a1b2c3d4',
    name: ' Ann\u202e  Lee ',
    nameAt: (now + 61) * 1000,
    callProfile: 3,
    recordingProfile: 5,
    tracks: [camera(1), camera('a', { muted: false }), camera('b'), { trackId: 'c', role: 'smell' }],
    claims: { mic: now + 61, monitor: now + 60, other: 'soon' },
    call: { id: 'ab'.repeat(15), since: now },
    profile: { event: {} },
    requestReceipts: true,
    zap: 'ann@example.org',
  });
  // `toEqual` treats a field that is undefined like one that is absent, so the dropped fields need
  // no mention unless `entry` has them.
  expect(open(eventOf(odd))).toEqual({
    ...entry,
    sid: undefined,
    name: 'Ann Lee',
    nameAt: undefined,
    tracks: [{ trackId: 'a', role: 'camera' }],
    claims: new Map([['monitor', now + 60]]),
    call: undefined,
  });
});

test('a profile is included only when the person has signed it and it has a date', () => {
  const signed = (content: string) => signEvent({ kind: 0, created_at: now, tags: [], content }, personSk);
  const profileOf = (content: string, profileAt?: number) =>
    open(eventOf(wireEntry({ profile: { event: signed(content) }, profileAt })))?.profile?.event.content;
  expect(profileOf('{"name":"Ann"}', now * 1000)).toBe('{"name":"Ann"}');
  // Without `profileAt` the profile is not even parsed, however well it is signed.
  expect(profileOf('{"name":"Ann"}')).toBeUndefined();
  // The content is valid JSON and signed, but an array is not a profile.
  expect(profileOf('["Ann"]', now * 1000)).toBeUndefined();
});

test('an agent says where the person who runs it accepts sats', () => {
  const zapOf = (zap: unknown) => open(eventOf(wireEntry({ agent: true, zap })))?.zap;
  expect([' Ann@Example.org', 'lnbc1', 1].map(zapOf)).toEqual(['ann@example.org', undefined, undefined]);
});

test('an agent’s owner is proven only by a short-lived attestation that is valid now', () => {
  const owner = generateDeviceKeys();
  // Signs the same statement that `isSigned` rebuilds, with empty text for an absent end or label.
  // The person of the shared entry plays the agent here, and a new key plays the owner. The result
  // tells in which field the attestation came back.
  const ownership = (terms: { issuedAt?: number; expiresAt?: number; label?: string }, entryChanges: Wire = {}) => {
    const { issuedAt = now - 10, expiresAt, label } = terms;
    const parts = ['quendle/v1/agent-owner', person.pubkey, owner.pubkey, issuedAt, expiresAt ?? '', label ?? ''];
    const sig = signDigest(sha256(parts.join(':')), owner.secretKey);
    const attestation = { agent: person.pubkey, principal: owner.pubkey, issuedAt, expiresAt, label, sig };
    const read = open(eventOf(wireEntry({ agent: true, owner: attestation, ...entryChanges })));
    return read?.owner ? 'proof' : read?.ownerClaim ? 'claim' : null;
  };
  const month = 2_592_000;
  expect(ownership({ expiresAt: now + 1, label: 'Scribe' })).toBe('proof');
  // An end equal to `now` has passed, but the signature still holds, so the proof sinks to a
  // claim.
  expect(ownership({ expiresAt: now })).toBe('claim');
  expect(ownership({})).toBe('claim');
  // Issued at `now - 10`, this one lasts 2,592,001 seconds, one more than a proof may, though it
  // is valid now.
  expect(ownership({ expiresAt: now - 10 + month + 1 })).toBe('claim');
  // Issued 301 seconds ahead, past the allowed 300, so not even a claim remains.
  expect(ownership({ issuedAt: now + 301, expiresAt: now + 400 })).toBeNull();
  // Sanitising would change this label, and a label that is not already in its sanitised form
  // voids the attestation.
  expect(ownership({ label: 'Scribe\u202e' })).toBeNull();
  // The attestation would be a proof, but an entry without the `agent` flag has its owner ignored.
  expect(ownership({ expiresAt: now + 1 }, { agent: undefined })).toBeNull();
});
