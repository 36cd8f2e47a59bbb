import { afterEach, expect, test, vi } from 'vitest';
import { utf8 } from '../../crypto/bytes.ts';
import { conversationKey, encryptNip44 } from '../../crypto/nip44.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { epochInvitation } from '../../room/invitations/epoch-invitation.ts';
import {
  decodeEpochInvitation,
  deriveInvitationRequestKey,
  deriveRoom,
  encodeEpochInvitation,
  encodeEpochInvitationLink,
  issuePersonCredential,
  localIdentity,
} from '../../session/kit.ts';
import {
  type ApprovalRequest,
  decodeApprovalDescriptor,
  decodeApprovalReply,
  decodeApprovalRequest,
  encodeApprovalDescriptor,
  encodeApprovalReply,
  encodeApprovalRequest,
} from './approval-messages.ts';
import { BOARD, countingBytes, NOW, signAlike } from './wire-fixture.ts';

const keyOf = (byte: number) => new Uint8Array(32).fill(byte);
const [authoritySecretKey, claraKey, deviceSecretKey] = [keyOf(3), keyOf(5), keyOf(6)] as const;
const device = publicKeyOf(deviceSecretKey);
const invitation = epochInvitation(countingBytes(64), publicKeyOf(authoritySecretKey));
const { roomId } = deriveRoom(countingBytes(0));
const descriptor = { boardId: BOARD, roomId, created: NOW };
const issued = await issuePersonCredential({ identity: localIdentity(claraKey), devicePubkey: device, now: NOW });
const credential = signAlike(issued, claraKey);
const DAYS_30 = 30 * 24 * 60 * 60;

afterEach(() => void vi.restoreAllMocks());

/** Whatever would be random counts up from there. */
function withNonce<T>(first: number, encode: () => T): T {
  vi.spyOn(crypto, 'getRandomValues').mockImplementation((bytes) => {
    const filled = bytes as Uint8Array;
    for (const index of filled.keys()) filled[index] = first + index;
    return bytes;
  });
  const made = encode();
  vi.restoreAllMocks();
  return made;
}

const bytesOf = (event: NostrEvent) => utf8(JSON.stringify(event)).length;

/** A message that another sender could have signed in its place. */
const signBody = (like: NostrEvent, body: object, key: Uint8Array, secretKey: Uint8Array, changes: object = {}) =>
  signAlike({ ...like, content: encryptNip44(JSON.stringify(body), key), ...changes }, secretKey);

test('a link for asking leads to a descriptor, which is no welcome', () => {
  const event = withNonce(97, () =>
    encodeApprovalDescriptor({ invitation, authoritySecretKey, descriptor, at: NOW + 10 }),
  );
  expect(event.id).toBe('88b2d30f4c0830d10c517e6327f526816c128eb17e7c0d0225a8144cb5033f51');
  expect(bytesOf(event)).toBe(765);
  expect(decodeApprovalDescriptor(event, invitation, NOW - 290)).toEqual(descriptor);
  expect(decodeApprovalDescriptor(event, invitation, NOW - 291)).toBeNull();
  expect(decodeEpochInvitation(event, invitation)).toBeNull();

  const current = { epoch: 0, secret: countingBytes(0) };
  const welcome = encodeEpochInvitation({ invitation, authoritySk: authoritySecretKey, roomId, current, now: NOW });
  expect(decodeApprovalDescriptor(welcome, invitation, NOW)).toBeNull();

  const wrong = [{ boardId: 'room' }, { roomId: roomId.toUpperCase() }, { created: NOW + 311 }, { created: -1 }];
  for (const changes of wrong) {
    const parts = { invitation, authoritySecretKey, descriptor: { ...descriptor, ...changes }, at: NOW + 10 };
    expect(() => encodeApprovalDescriptor(parts)).toThrow('Invalid request descriptor');
  }
  expect(() => encodeApprovalDescriptor({ invitation, authoritySecretKey: claraKey, descriptor, at: NOW })).toThrow(
    'Invalid request descriptor',
  );
});

test('a request to join names its asker, and holds for thirty days', () => {
  expect(credential.id).toBe('fb7c00aa8bcb0b7f88ebd9dd4da7695a62999a9adbacbd5e8dbb770bf0e46fc5');
  const at = NOW + 60;
  const event = withNonce(98, () => encodeApprovalRequest({ invitation, deviceSecretKey, credential, at }));
  expect(event.id).toBe('41302c34b3073efbec901448480a1981dd8c5f48aec8a9c274179d4d02871f94');
  expect(bytesOf(event)).toBe(1607);
  const request = { event, credential, person: publicKeyOf(claraKey), device };
  for (const now of [at - 300, at, at + DAYS_30]) {
    expect(decodeApprovalRequest(event, invitation, now)).toEqual(request);
  }
  for (const now of [at - 301, at + DAYS_30 + 1]) expect(decodeApprovalRequest(event, invitation, now)).toBeNull();

  const expired = NOW + DAYS_30;
  expect(() => encodeApprovalRequest({ invitation, deviceSecretKey, credential, at: expired })).toThrow(
    'Invalid request credential',
  );
  const cancel = event.id;
  const taken = encodeApprovalRequest({ invitation, deviceSecretKey, credential, at: expired, cancel });
  expect(decodeApprovalRequest(taken, invitation, expired)).toMatchObject({ cancel, person: request.person });
});

test('a request in another person’s name, or in another form, is refused', () => {
  const event = encodeApprovalRequest({ invitation, deviceSecretKey, credential, at: NOW });
  const person = publicKeyOf(claraKey);
  const body = { v: 1, device, participant: person, credential };
  const mallory = keyOf(7);
  const sign = (changes: object, secretKey = deviceSecretKey, fields: object = {}) =>
    signBody(event, { ...body, ...changes }, deriveInvitationRequestKey(invitation), secretKey, fields);
  expect(decodeApprovalRequest(sign({}), invitation, NOW)).toMatchObject({ person, device });

  const refused: [string, NostrEvent][] = [
    ['the credential of another device', sign({ device: publicKeyOf(mallory) }, mallory)],
    ['another person', sign({ participant: publicKeyOf(mallory) })],
    ['a device that did not sign', sign({}, mallory)],
    ['a changed credential', sign({ credential: { ...credential, created_at: NOW - 1 } })],
    ['one more field', sign({ name: 'Clara' })],
    ...['', event.id.toUpperCase(), event.id.slice(1), null].map((cancel): [string, NostrEvent] => [
      `taking back ${cancel}`,
      sign({ cancel }),
    ]),
    ['one more tag', sign({}, deviceSecretKey, { tags: [...event.tags, ['x', '']] })],
    ['tags in another order', sign({}, deviceSecretKey, { tags: event.tags.toReversed() })],
    ['a changed event', { ...event, created_at: NOW + 1 }],
  ];
  for (const [what, each] of refused) expect(decodeApprovalRequest(each, invitation, NOW), what).toBeNull();
});

test('only the keeper can answer, and only the asker can read the answer', () => {
  const event = encodeApprovalRequest({ invitation, deviceSecretKey, credential, at: NOW });
  const request = decodeApprovalRequest(event, invitation, NOW) as ApprovalRequest;
  const next = epochInvitation(countingBytes(32), invitation.inviter);
  const current = { epoch: 0, secret: countingBytes(0) };
  const welcome = encodeEpochInvitation({
    invitation: next,
    authoritySk: authoritySecretKey,
    roomId,
    current,
    now: NOW,
  });
  const linkTo = (inviter: string) =>
    encodeEpochInvitationLink('https://quendle.example/j/plosket/', {
      invitation: epochInvitation(countingBytes(32), inviter),
      relays: ['wss://relay.example/'],
    });
  const approved = { status: 'approved', welcome, recordId: 'c'.repeat(64), link: linkTo(next.inviter) } as const;
  const parts = { invitation, authoritySecretKey, request, at: NOW };
  const asked = { invitation, deviceSecretKey, requestIds: ['d'.repeat(64), event.id], now: NOW };

  for (const answer of [approved, { status: 'declined' }] as const) {
    const reply = encodeApprovalReply({ ...parts, answer });
    expect(decodeApprovalReply(reply, asked)).toEqual({ ...answer, requestId: event.id });
    expect(decodeApprovalReply(reply, { ...asked, requestIds: asked.requestIds.slice(0, 1) })).toBeNull();
    expect(decodeApprovalReply(reply, { ...asked, deviceSecretKey: claraKey })).toBeNull();
    expect(decodeApprovalReply(reply, { ...asked, now: NOW - 301 })).toBeNull();
  }
  expect(() => encodeApprovalReply({ ...parts, authoritySecretKey: claraKey, answer: approved })).toThrow(
    'Reply identity changed',
  );

  const reply = encodeApprovalReply({ ...parts, answer: approved });
  const body = { v: 1, plosket: 'approval', ...approved, requestId: event.id };
  const { welcome: _, ...withoutWelcome } = body;
  const sign = (changed: object, secretKey = authoritySecretKey, fields: object = {}) =>
    signBody(reply, changed, conversationKey(secretKey, device), secretKey, fields);
  expect(decodeApprovalReply(sign(body), asked)).not.toBeNull();
  const refused: [string, NostrEvent][] = [
    ['another author', sign(body, claraKey)],
    ['another request inside', sign({ ...body, requestId: 'd'.repeat(64) })],
    ['no welcome', sign(withoutWelcome)],
    ['declined, with more to it', sign({ ...body, status: 'declined' })],
    ['the link of another keeper', sign({ ...body, link: linkTo(publicKeyOf(claraKey)) })],
    ['no link', sign({ ...body, link: 'https://quendle.example/' })],
    ['one more tag', sign(body, authoritySecretKey, { tags: [...reply.tags, ['x', '']] })],
  ];
  for (const [what, each] of refused) expect(decodeApprovalReply(each, asked), what).toBeNull();
});

test('messages that are too long are not read', () => {
  const ask = (length: number) => {
    const long = signAlike({ ...credential, content: 'x'.repeat(length) }, claraKey);
    return encodeApprovalRequest({ invitation, deviceSecretKey, credential: long, at: NOW });
  };
  expect(decodeApprovalRequest(ask(4000), invitation, NOW)).not.toBeNull();
  expect(decodeApprovalRequest(ask(6000), invitation, NOW)).toBeNull();
});
