/*
 * Plays both sides of joining a room on a home node: a device asks, and the room's authority reads
 * the request and answers with an admission or a refusal. Each call gets its time as an argument,
 * so the limits are tested without a clock. The credential that ties the device to Ben is made
 * once, before the tests, and `ask` puts it into a new request at each call.
 */
import { beforeAll, expect, test } from 'vitest';
import type { NostrEvent } from '../nostr/event.ts';
import { createDeviceCredential } from '../room/credentials/device-credential.ts';
import { localIdentity } from '../room/credentials/local-identity.ts';
import { KINDS } from '../room/kinds.ts';
import { createNodeAnswer, createNodeAsk, readNodeAnswer, readNodeAsk } from './ask.ts';
import { AUTHORITY, DAY, descriptorOf, grantFor, key, pubkey, ROOM, ROOM_SECRET, T } from './home-node-fixture.ts';
import { unwrapNodeMessage, wrapNodeMessage } from './wrap.ts';

const [BEN, DEVICE, OTHER] = [3, 4, 5];
const node = descriptorOf();
const authoritySk = key(AUTHORITY);
const deviceSk = key(DEVICE);
let credential: NostrEvent;

beforeAll(async () => {
  const terms = { identity: localIdentity(key(BEN)), devicePubkey: pubkey(DEVICE), expiresAt: T + DAY, now: T };
  credential = await createDeviceCredential({ ...terms, roomId: ROOM });
});

const ask = () => createNodeAsk({ node, deviceSk, credential, name: 'Ben', now: T });
const read = (event: unknown, now = T) => readNodeAsk({ node, authoritySk, event, now });

test('a device asks, and is admitted with the room’s secret', () => {
  const asked = ask();
  expect(read(asked.event)).toMatchObject({ participant: pubkey(BEN), device: pubkey(DEVICE), name: 'Ben' });
  const admission = { roomSecret: ROOM_SECRET, epochHint: 4, grant: grantFor(pubkey(DEVICE)) };
  const event = createNodeAnswer({ node, authoritySk, request: asked.event, admission, now: T + 60 });
  // The defaults are the case that succeeds. Each check below changes the key, the question or the
  // time.
  const answered = (by = deviceSk, question = asked, now = T + 60) =>
    readNodeAnswer({ node, deviceSk: by, event, ask: question, now });
  expect(answered()).toMatchObject({ secret: ROOM_SECRET, epochHint: 4, grant: { device: pubkey(DEVICE) } });
  expect(answered(key(OTHER))).toBeNull();
  expect(answered(deviceSk, ask())).toBeNull();
  // The answer from `T + 60` is refused 90 seconds later, although the request itself can be read
  // until `T + 599`.
  expect(answered(deviceSk, asked, T + 150)).toBeNull();
});

test('a device asks, and is refused', () => {
  const asked = ask();
  // Without an `admission` the answer is a refusal. It is read as `denied`, which differs from the
  // null for an answer that does not count.
  const event = createNodeAnswer({ node, authoritySk, request: asked.event, now: T });
  expect(readNodeAnswer({ node, deviceSk, event, ask: asked, now: T })).toBe('denied');
});

test('no device is admitted with another one’s grant, another room’s secret, or after ten minutes', () => {
  const { event: request } = ask();
  const whole = { roomSecret: ROOM_SECRET, epochHint: 0, grant: grantFor(pubkey(DEVICE)) };
  for (const wrong of [
    { grant: grantFor(pubkey(OTHER)) },
    { grant: grantFor(pubkey(DEVICE), { scopes: ['turn', 'relay-read', 'relay-write', 'get'] }) },
    { grant: grantFor(pubkey(DEVICE), {}, OTHER) },
    { roomSecret: key(1) },
    { epochHint: 1_000_001 },
  ]) {
    // One field is replaced at a time, so the error comes from that field. It is thrown while the
    // answer is made, and no event results.
    const admission = { ...whole, ...wrong };
    expect(() => createNodeAnswer({ node, authoritySk, request, admission, now: T })).toThrow(
      'invalid node room evidence',
    );
  }
  expect(read(request, T + 599)).not.toBeNull();
  expect(read(request, T + 600)).toBeNull();
});

test('a device cannot ask in another person’s name, or with a misleading one', () => {
  expect(() => createNodeAsk({ node, deviceSk: key(OTHER), credential, now: T })).toThrow('invalid node room evidence');
  // The content of a proper request is taken out and wrapped again with changes, because
  // `createNodeAsk` makes only proper ones.
  const { message } = unwrapNodeMessage(ask().event, authoritySk, T) ?? {};
  const askedWith = (changes: object) =>
    wrapNodeMessage({
      kind: KINDS.INVITATION_REQUEST,
      content: { ...JSON.parse(message?.content ?? ''), ...changes },
      senderSk: deviceSk,
      recipient: pubkey(AUTHORITY),
      createdAt: T,
      expiresAt: T + 600,
    }).event;
  // The unchanged content must pass, or the nulls below could come from the wrapping itself.
  expect(read(askedWith({}))).not.toBeNull();
  // The name ends in a zero-width space, so on screen it would look like plain `Ann`.
  for (const wrong of [{ name: 'Ann\u200b' }, { room: 'ab'.repeat(32) }, { descriptor: ROOM }, { more: 1 }]) {
    expect(read(askedWith(wrong))).toBeNull();
  }
});
