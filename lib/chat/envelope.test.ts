/*
 * Seals chat messages in both envelopes and reads them back through parseChatEvent, which returns
 * null for whatever it refuses. Proper messages come from sealChatMessage or from events stored in
 * chat-events.json. Malformed ones have to go through sealAnything, because sealChatMessage throws
 * for a message that readers would refuse. Most cases change one thing in the shared message
 * hello, which opens as it stands, so that the change explains the refusal. Keys and times are
 * fixed.
 */
import { describe, expect, test } from 'vitest';
import { sha256 } from '../crypto/hash.ts';
import { decryptNip44, encryptNip44 } from '../crypto/nip44.ts';
import { publicKeyOf, signDigest } from '../crypto/nostr-keys.ts';
import { type NostrEvent, signEvent } from '../nostr/event.ts';
import { KINDS } from '../room/kinds.ts';
import { deriveRoom } from '../room/room-keys.ts';
import { envelope1, envelope2 } from './chat-events.json';
import { findOwnMessages, type OpenOptions, parseChatEvent, sealChatMessage } from './envelope.ts';
import type { ChatMessage } from './message.ts';

const T = 1_767_225_600;
const seq = (from: number) => Uint8Array.from({ length: 32 }, (_, index) => from + index);
const rep = (byte: number) => new Uint8Array(32).fill(byte);

const { roomId, roomKey } = deriveRoom(seq(0));
const stream = { id: roomId, key: roomKey };
const [participantSk, deviceSk] = [rep(2), rep(3)];
const [participant, device] = [publicKeyOf(participantSk), publicKeyOf(deviceSk)];

/**
 * The whole credential, its signature included, is sealed into the message, so the event id pinned
 * below holds only while this is signed the same way on every run.
 */
const credentialFor = (room: string) =>
  signEvent(
    {
      kind: KINDS.CREDENTIAL,
      created_at: T,
      tags: [
        ['d', room],
        ['device', device],
        ['expiration', String(T + 43_200)],
      ],
      content: '',
    },
    participantSk,
    new Uint8Array(32),
  );
const credential = credentialFor(roomId);
const hello: ChatMessage = {
  id: '00112233445566778899aabbccddeeff',
  participant,
  device,
  credential,
  name: 'Ann',
  text: 'Hello, room',
  sentAt: T,
};

/**
 * The options come last, so a test can replace the room, stream or time that it is about.
 */
const open = (event: NostrEvent, options: Partial<OpenOptions> = {}) =>
  parseChatEvent(event, { roomId, stream, now: T, ...options });

/** A message that a faulty or hostile program could send. */
const sealAnything = (content: unknown, sk = deviceSk, createdAt = T) =>
  signEvent(
    {
      kind: KINDS.CHAT,
      created_at: createdAt,
      tags: [['d', stream.id]],
      content: encryptNip44(JSON.stringify(content), stream.key),
    },
    sk,
  );

describe('a message in its event', () => {
  // The nonce has to be fixed here, because the id is a hash that covers the encrypted content.
  // The event's own signature is not part of its id.
  test('is written byte for byte as other devices write it', () => {
    const event = sealChatMessage(hello, { stream, deviceSk, nonce: seq(128) });

    expect(credential.id).toBe('d36ee8fa7a1e5a7f11f02e203ca8ac76353856d2b822221de1fd11b18fb9273b');
    expect(decryptNip44(event.content, stream.key)).toHaveLength(790);
    expect(event.id).toBe('2c148da9d7ab6494cd19b02440cf9f7d1a9cbcb5dfa95d41edaadeffba48aceb');
    expect(open(event)).toEqual(hello);
  });

  test.each([
    ['signed by the device', envelope1],
    ['signed by a one-time key around what the device signed', envelope2],
  ])('opens when %s, up to five minutes ahead', (_, event) => {
    expect(open(event)).toMatchObject({ id: '000102030405060708090a0b0c0d0e0f', text: 'Hello, room', sentAt: T });
    // The limit is inclusive: with now at T - 300 the latest time allowed is exactly T, and one
    // second earlier it is T - 1.
    expect(open(event, { now: T - 300 })).not.toBeNull();
    expect(open(event, { now: T - 301 })).toBeNull();
  });

  test('can hide its device from relays, and the device still finds the key that deletes it', () => {
    const event = sealChatMessage(hello, { stream, deviceSk, envelope: 2, roomId });
    // The outer key is a one-time key, and the device's own key stands only inside the encrypted
    // content.
    expect(JSON.stringify(event)).not.toContain(device);
    expect(open(event)).toEqual(hello);

    const events = [event, sealChatMessage(hello, { stream, deviceSk }), envelope1, envelope2];
    const keysOf = (sk: Uint8Array) =>
      findOwnMessages(events, [stream], sk).map((own) => [own.event, publicKeyOf(own.sk)]);
    // The second event is skipped because the device's own key signed it, so there is no one-time
    // key to find. The two stored events name another device.
    expect(keysOf(deviceSk)).toEqual([[event, event.pubkey]]);
    // written by another program
    expect(keysOf(rep(34))).toEqual([[envelope2, envelope2.pubkey]]);
    // The key would decrypt the events, but their d tag names a different stream, so none is
    // tried.
    expect(findOwnMessages(events, [{ id: 'cd'.repeat(32), key: roomKey }], deviceSk)).toEqual([]);
    expect(() => sealChatMessage(hello, { stream, deviceSk: rep(4), envelope: 2, roomId })).toThrow('device it names');
  });

  test('is refused from any device but the one that it names', () => {
    const { content, created_at, kind, tags } = envelope1;
    // The content still decrypts and its credential is in order, but the signer is no longer the
    // device that the message names.
    expect(open(signEvent({ content, created_at, kind, tags }, rep(4)))).toBeNull();
    expect(open({ ...envelope1, sig: envelope2.sig })).toBeNull();
    // an envelope that another person copies into their own event, or dates again
    const inner = JSON.parse(decryptNip44(envelope2.content, stream.key));
    // The copy has a valid outer signature. It fails because the device signed its statement
    // together with the outer key of the original event.
    expect(open(sealAnything(inner, rep(4)))).toBeNull();
    expect(open(sealAnything(inner, rep(4), T + 1))).toBeNull();
  });

  test('is refused without a credential for exactly this room at that time', () => {
    expect(open(sealAnything({ ...hello, credential: credentialFor('ab'.repeat(32)) }))).toBeNull();
    expect(open(sealAnything({ ...hello, participant: publicKeyOf(rep(5)) }))).toBeNull();
    // The reading time moves along with sentAt, or the five-minute limit would refuse the message
    // before its credential is looked at.
    expect(open(sealAnything({ ...hello, sentAt: T + 43_200 }), { now: T + 43_200 })).toBeNull();
    // Read 25 hours later, the message still opens although its credential ended after 12, because
    // the credential has to be valid only when the message is sent.
    expect(open(sealAnything(hello), { now: T + 90_000 })).not.toBeNull();
  });

  test('is refused when the room does not admit its sender', () => {
    const event = sealAnything(hello);
    expect(open(event, { policy: { tier: 'open', members: [publicKeyOf(rep(5))] } })).toBeNull();
    expect(open(event, { policy: { tier: 'open', members: [participant] } })).not.toBeNull();
    // A malformed proof has to end in null too: an exception would fail this test.
    expect(open(sealAnything({ ...hello, proof: { tier: 7 } }), { policy: { tier: 'kin' } })).toBeNull();
  });

  test('is refused in an envelope from the future, and in another conversation', () => {
    expect(open(sealAnything({ v: 3, ...hello }))).toBeNull();
    // Right key but wrong d tag here, right d tag but wrong key in the next check. Either is
    // enough for a refusal.
    expect(open(sealAnything(hello), { stream: { id: 'cd'.repeat(32), key: roomKey } })).toBeNull();
    expect(open(sealAnything(hello), { stream: { id: roomId, key: rep(9) } })).toBeNull();
  });
});

describe('the contents of a message', () => {
  const target = { messageId: 'other', participant };
  const file = { url: 'https://files.example/a', sha256: 'a'.repeat(64), key: 'b'.repeat(64) };
  const reaction = { ...target, emoji: '👍', active: true, revision: 1 };
  const read = (fields: object) => open(sealAnything({ ...hello, ...fields }));

  // Each row spoils the whole message, unlike the faulty optional fields in the next test, which
  // are merely dropped. The 33 mentions are all the same person, so the limit counts entries
  // before duplicates are merged.
  test.each<[string, object]>([
    ['two things about other messages', { replaces: 'a', retracts: 'b' }],
    ['a reaction that also answers', { reaction, reply: target }],
    ['an edit that moves to another thread', { replaces: 'a', thread: target }],
    ['a reaction with an unknown emoji', { reaction: { ...reaction, emoji: 'a word' } }],
    ['five attachments', { attachments: [file, file, file, file, file] }],
    ['33 mentions', { mentions: Array(33).fill(participant) }],
    ['a text that is too long', { text: 'a'.repeat(2001) }],
    ['no text', { text: '' }],
    ['the payload of a board', { board: {} }],
  ])('not %s', (_, fields) => expect(read(fields)).toBeNull());

  test('keeps valid optional fields, and drops the others', () => {
    const message = read({
      name: ' Ann\u200b  B ',
      kind: 'shout',
      speaker: participant,
      sentAtMs: (T + 1) * 1000,
      lane: 'public',
      reply: { messageId: 'a' },
      mentions: ['everyone', participant.toUpperCase(), participant, 'Ann'],
      attachments: [
        file,
        { ...file, url: 'http://files.example/a' },
        { ...file, name: ' a\n\u0007 b.txt ', type: 'Text/Plain', size: -1 },
        { ...file, url: `tvt://${'a'.repeat(52)}/${file.sha256}` },
      ],
    });
    // Kind, speaker, sentAtMs, lane and the reply without a participant are gone. The key in
    // capitals and its repeat become one mention, and 'Ann' is no key. The http attachment is
    // dropped as a whole, while the one with a negative size loses only that size. Four
    // attachments went in, so the count itself was within the limit.
    expect(message).toEqual({
      ...hello,
      name: 'Ann B',
      mentions: ['everyone', participant],
      attachments: [
        file,
        { ...file, name: 'a b.txt', type: 'text/plain' },
        { ...file, url: `tvt://${'a'.repeat(52)}/${file.sha256}` },
      ],
    });
  });

  test('the owner of an agent is checked for the time of the message', () => {
    const principal = publicKeyOf(rep(6));
    const ownedUntil = (expiresAt: number) => {
      // The signature covers this exact text, including the colon at its end.
      const text = `quendle/v1/agent-owner:${participant}:${principal}:${T - 60}:${expiresAt}:`;
      return { agent: participant, principal, issuedAt: T - 60, expiresAt, sig: signDigest(sha256(text), rep(6)) };
    };
    // The message is sent at T, so an ownership that ends at T + 1 still holds and one that ends
    // at T is already over.
    const [good, over] = [ownedUntil(T + 1), ownedUntil(T)];
    expect(read({ owner: good })).toEqual({ ...hello, owner: good });
    // An expired ownership is kept under another name, so that it cannot pass for a current one.
    expect(read({ owner: over })).toEqual({ ...hello, ownerClaim: over });
    // The principal was changed after signing, so neither owner nor ownerClaim remains, but the
    // message itself still opens.
    expect(read({ owner: { ...good, principal: participant } })).toEqual(hello);
  });
});
