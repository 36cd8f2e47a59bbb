import { expect, test } from 'vitest';
import { toHex } from '../../crypto/bytes.ts';
import { decryptNip44, encryptNip44 } from '../../crypto/nip44.ts';
import { type NostrEvent, signEvent, type UnsignedEvent } from '../../nostr/event.ts';
import { generateDeviceKeys } from '../credentials/local-identity.ts';
import { RekeySignerError } from '../errors.ts';
import { deriveEpoch, epochCommitment } from '../room-keys.ts';
import events from './epoch-events.json' with { type: 'json' };
import {
  authority,
  authorityKeys,
  bytesFrom,
  createMember,
  openEpochs,
  recipient,
  roomId,
  roomSecret,
} from './epochs-fixture.ts';
import { decodeNewcomerNotice } from './newcomer-notice.ts';
import { decodeRekeyEvent, decodeRekeyNotice } from './rekey-reader.ts';
import { encodeRekeyEvent, type Rekey } from './rekey-writer.ts';
import { decodeRekeyEnvelope, decodeRekeyEventWithSigner, isRekeyCandidate } from './strict-rekey-reader.ts';

const now = 1_800_000_000;
const source = { roomId, authority };
const current = deriveEpoch({ secret: roomSecret, epoch: 0 });
const next = { epoch: 1, secret: bytesFrom(32) };
const secretKey = (last: number) => Uint8Array.from({ length: 32 }, (_, index) => (index === 31 ? last : 0));

const write = (rekey: Partial<Rekey> = {}) =>
  encodeRekeyEvent({
    roomId,
    authoritySk: authorityKeys.secretKey,
    current,
    next,
    recipients: [],
    removed: [],
    now,
    ...rekey,
  });

/** Signs a changed rekey with the authority's key, as a faulty program of the authority would. */
function rewrite(event: NostrEvent, changes: object, more: Partial<UnsignedEvent> = {}): NostrEvent {
  const body = { ...JSON.parse(decryptNip44(event.content, current.key)), ...changes };
  return signEvent(
    { ...event, content: encryptNip44(JSON.stringify(body), current.key), ...more },
    authorityKeys.secretKey,
  );
}

test('copies can be sealed by a separate key that is thrown away afterwards', async () => {
  const ben = await createMember(now);
  const event = write({ recipients: [recipient(ben)], oneTimeSender: true });
  expect(event.tags.map(([name]) => name)).toEqual(['d', 'epoch', 'from']);
  expect(event.tags[2]?.[1]).not.toBe(authority);
  expect(decodeRekeyEvent(event, source, current, ben.device.secretKey, [ben.seal.secretKey])?.secret).toEqual(
    next.secret,
  );
});

test('reads the rekeys of another implementation, and none that was changed on the way', () => {
  const theirs = { roomId, authority: events.rekey.pubkey };
  const open = (event: NostrEvent, seals: Uint8Array[] = []) =>
    decodeRekeyEvent(event, theirs, current, secretKey(2), seals);
  const secret = open(events.rekey, [secretKey(6)])?.secret;
  expect(secret && toHex(secret)).toBe(toHex(next.secret));
  expect(open(events.rekey)).not.toHaveProperty('secret');
  expect(decodeRekeyNotice(events.rekey, theirs, current)?.commit).toBe(epochCommitment(roomId, 1, next.secret));
  expect(open(events.boardRekey)?.secret).toEqual(next.secret);

  // boards accept only their own plain form
  expect(decodeRekeyEnvelope(events.rekey, theirs, current)).toBeNull();
  expect(decodeRekeyEnvelope(events.boardRekey, theirs, current)?.notice.epoch).toBe(1);
  expect(isRekeyCandidate(events.boardRekey, theirs)).toBe(true);

  for (const event of [events.rekey, events.boardRekey]) {
    expect(open({ ...event, content: event.content.replace(/.$/, 'A') })).toBeNull();
    expect(open({ ...event, tags: [['d', authority], ...event.tags.slice(1)] })).toBeNull();
  }
});

test('members who stay get the next secret, and every member learns who left', async () => {
  const [ann, ben, eve] = await Promise.all([createMember(now), createMember(now), createMember(now)]);
  const members = [ann, ben, eve].map(({ participant }) => participant.toUpperCase());
  const event = write({
    recipients: [recipient(ann), { device: ben.device.pubkey.toUpperCase() }],
    removed: [eve.participant.toUpperCase(), eve.participant],
    members,
    by: ann.participant,
    commit: true,
    expiresAt: now + 60,
  });
  const open = ({ device, seal }: typeof ann, from = current) =>
    decodeRekeyEvent(event, source, from, device.secretKey, [seal.secretKey]);
  for (const member of [ann, ben]) {
    expect(open(member)).toEqual({
      epoch: 1,
      at: now,
      removed: [eve.participant],
      closed: false,
      by: ann.participant,
      commit: epochCommitment(roomId, 1, next.secret),
      members: [ann.participant, ben.participant].sort(),
      secret: next.secret,
    });
  }
  expect(open(eve)).toMatchObject({ removed: [eve.participant] });
  expect(open(eve)).not.toHaveProperty('secret');
  expect(open(ann, { ...current, epoch: 1 })).toBeNull();
  expect(event.tags).toContainEqual(['expiration', String(now + 60)]);
});

test('a rekey refuses contradictory fields', () => {
  const closing = write({ closed: true, destruct: true, recipients: [{ device: authority }] });
  const read = (event: NostrEvent) => decodeRekeyNotice(event, source, current);
  expect(read(closing)).toMatchObject({ closed: true, destruct: true });
  expect(decodeRekeyEvent(closing, source, current, authorityKeys.secretKey)).not.toHaveProperty('secret');
  expect(read(write({ scheduled: true }))).toMatchObject({ scheduled: true });
  expect(read(rewrite(write(), { destruct: true, scheduled: true, removed: [authority] }))).toEqual({
    epoch: 1,
    at: now,
    removed: [authority],
    closed: false,
  });

  const refused: [Partial<Rekey>, string][] = [
    [{ next: { ...next, epoch: 2 } }, 'a rekey moves the room forward by exactly one epoch'],
    [{ next: { epoch: 1, secret: next.secret.subarray(1) } }, 'epoch secret must be 32 bytes'],
    [{ scheduled: true, removed: [authority] }, 'a scheduled rekey removes nobody and does not close the room'],
    [{ destruct: true }, 'only a closing rekey can self-destruct the room'],
    [{ recipients: [{ device: 'nobody' }] }, 'recipient device must be 32-byte hex'],
  ];
  for (const [rekey, message] of refused) expect(() => write(rekey)).toThrow(message);
});

test('a member can be removed from a room of any size, because a rekey always fits into the limits of relays', () => {
  const devices = Array.from({ length: 140 }, generateDeviceKeys);
  const recipients = devices.map(({ pubkey }) => ({ device: pubkey }));
  const people = Array.from({ length: 700 }, (_, index) => index.toString(16).padStart(64, '0'));
  for (const [members, served] of [
    [people.slice(0, 1), 120],
    // the device that changes the key, and the room's authority
    [people.slice(0, 595), 2],
    [people, 120],
  ] as const) {
    const event = write({ recipients, members, removed: people.slice(0, 1), removedBefore: people, commit: true });
    expect(JSON.stringify(['EVENT', event]).length).toBeLessThanOrEqual(65_536);
    const [important, last] = [devices[served - 1], devices[139]].map((device) =>
      decodeRekeyEvent(event, source, current, device?.secretKey ?? roomSecret),
    );
    expect(important).toHaveProperty('secret');
    expect(last).toMatchObject({ removed: people.slice(0, 1) });
    // a device that knew of no removal would give the key to each guest
    expect(decodeNewcomerNotice(event, source, deriveEpoch(next))?.removedBefore).toContain(people[0]);
  }
});

test('boards refuse every other form', () => {
  const device = generateDeviceKeys();
  const plain = write({ recipients: [{ device: device.pubkey }] });
  const sealed = decodeRekeyEnvelope(plain, source, current)?.sealedKeys.get(device.pubkey);
  expect(sealed).toBeTypeOf('string');

  const changes: [string, object, Partial<UnsignedEvent>?][] = [
    ['a further field', { commit: 'ab'.repeat(32) }],
    ['not closed, but said so', { closed: false }],
    ['closed with a copy', { closed: true }],
    ['one key twice', { keys: { [device.pubkey]: sealed, [device.pubkey.toUpperCase()]: sealed } }],
    ['an empty copy', { keys: { [device.pubkey]: '' } }],
    ['a further tag', {}, { tags: [...plain.tags, ['expiration', '1900000000']] }],
  ];
  for (const [name, body, event] of changes) {
    expect(decodeRekeyEnvelope(rewrite(plain, body, event), source, current), name).toBeNull();
  }
});

test('a person’s signer opens the copy that a board sealed for the person', async () => {
  const person = generateDeviceKeys();
  const event = write({ recipients: [{ device: person.pubkey }] });
  const text = JSON.stringify({ v: 1, secret: 'ICEiIyQlJicoKSorLC0uLzAxMjM0NTY3ODk6Ozw9Pj8' });
  const open = (decrypt: () => Promise<string>, pubkey = person.pubkey) =>
    decodeRekeyEventWithSigner(event, source, current, { pubkey, nip44: { decrypt } });
  expect(await open(async () => text)).toMatchObject({ epoch: 1, secret: next.secret });
  expect(await open(async () => text.replace('{', '{"more":1,'))).toBeNull();
  expect(await open(async () => text, authority)).not.toHaveProperty('secret');
  await expect(open(() => Promise.reject(new Error('locked')))).rejects.toThrow(RekeySignerError);
});

test('each rekey opens with the key of the epoch before it, and with no other', () => {
  const { keys, links } = openEpochs(now, [{}, {}]);
  const [first, second] = links.map(({ rekey }) => rekey) as [NostrEvent, NostrEvent];
  const [zero = current, one = current] = keys;
  expect(decodeRekeyNotice(first, source, zero)?.epoch).toBe(1);
  expect(decodeRekeyNotice(second, source, one)?.epoch).toBe(2);
  expect(decodeRekeyNotice(second, source, zero)).toBeNull();
  expect(decodeRekeyNotice(second, source, { epoch: 1, key: zero.key })).toBeNull();
});
