/*
 * Tests writing and reading of private messages against each other, a published message and
 * nostr-tools. `arrives` takes the path of a received event: null means that `readGiftWrap` turned
 * the wrap down before any decryption, while `nothing` means that `openInboxCopy` decrypted a
 * layer and then rejected what it found. `twisted` builds the three layers by hand, since
 * `sealCopy` offers no way to put errors into them.
 */
import { nip17, nip59 } from 'nostr-tools';
import { describe, expect, it, test, vi } from 'vitest';
import { fromHex } from '../crypto/bytes.ts';
import { conversationKey, decryptNip44, encryptNip44 } from '../crypto/nip44.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { eventId, type NostrEvent, signEvent, type UnsignedEvent } from '../nostr/event.ts';
import { GIFT_WRAP_KIND, INVITATION_TAG, type Rumor, readGiftWrap, SEAL_KIND } from './layers.ts';
import { openInboxCopy } from './open-copy.ts';
import published from './published-message.json' with { type: 'json' };
import { ordinaryRumor, type SealingSigner, sealCopy } from './seal-copy.ts';

/**
 * The time and the keys are fixed, because the rumor id that a test below expects is a hash over
 * them.
 */
const T = 1_767_225_600;
const DAY = 24 * 60 * 60;
const [ann, ben, cem] = [1, 2, 3].map((digit) => new Uint8Array(32).fill(digit)) as [
  Uint8Array,
  Uint8Array,
  Uint8Array,
];
const [A, B, C] = [ann, ben, cem].map(publicKeyOf) as [string, string, string];

const signerOf = (secret: Uint8Array): SealingSigner => ({
  pubkey: publicKeyOf(secret),
  // Both ends derive the same conversation key, so text encrypted with the author's secret and the
  // reader's public key opens in `arrives` with the reader's secret and the author's public key.
  encrypt: async (peer, text) => encryptNip44(text, conversationKey(secret, peer)),
  signEvent: async (event) => signEvent(event, secret),
});

/** The message that arrives for the owner of the key. Null when it is not even opened. */
async function arrives(event: NostrEvent, secret: Uint8Array, now = T, blocked: readonly string[] = []) {
  const account = publicKeyOf(secret);
  const wrap = readGiftWrap(event, account, now);
  return (
    wrap &&
    openInboxCopy(wrap, {
      account,
      // `author` is the wrap's one-time key at the first call and the key that signed the seal at
      // the second.
      decrypt: async (author, payload) => decryptNip44(payload, conversationKey(secret, author)),
      isBlocked: (pubkey) => blocked.includes(pubkey),
      now: () => now,
    })
  );
}

it('opens the message that the standard publishes', async () => {
  const secret = fromHex('511cbb07ec2028bd2dcd039c447581a7f754df9d9a0e5c16b19a5422ab391563');
  expect(await arrives(published, secret)).toEqual({
    kind: 'text',
    message: {
      id: 'cf4d60706f9681a31c1cd5850779bcabe1578c1ae293296be20748c2e0771749',
      author: '44900586091b284416a0c001f677f9c49f7639a55c3f1e2ec130a8e1a7998e1b',
      sentAt: 1_703_172_058,
      text: 'Hola, que tal?',
      members: [
        '44900586091b284416a0c001f677f9c49f7639a55c3f1e2ec130a8e1a7998e1b',
        '918e2da906df4ccd12c8ac672d8335add131a4cf9d27ce42b3bb3625755f0788',
      ],
      peer: '44900586091b284416a0c001f677f9c49f7639a55c3f1e2ec130a8e1a7998e1b',
    },
  });
});

describe('exchanges messages with other programs', () => {
  it('writes messages that they can read', async () => {
    const rumor = ordinaryRumor(A, B, 'Are you there?', T);
    expect(rumor.id).toBe('a43163fe3562fe09a18072d94d3d06b3a194b3b88702e3905b08a68598a9c468');
    const wrap = await sealCopy(rumor, B, { signer: signerOf(ann), now: T, random: Math.random });
    expect(nip59.unwrapEvent(wrap as never, ben)).toEqual(rumor);
    // The wrap may name its reader, but the author's key must stay inside the encrypted layers.
    expect(JSON.stringify(wrap)).not.toContain(A);
  });

  it('reads messages that they write', async () => {
    const wrap = nip17.wrapEvent(ann, { publicKey: B, relayUrl: 'wss://relay.example' }, 'Here I am');
    const message = { author: A, peer: A, text: 'Here I am', members: [B, A].sort() };
    // nostr-tools dates its events by the real clock. Read at `T`, they could count as more than a
    // day ahead and be rejected.
    expect(await arrives(wrap, ben, Math.floor(Date.now() / 1000))).toMatchObject({ kind: 'text', message });
  });
});

it('dates seal and wrap separately, up to two days back', async () => {
  // The seal takes the first chance and the wrap the second. 0.25 of 172,800 seconds is 43,200,
  // half a day. 0.999999 of it is rounded down to 172,799, one second less than two days.
  const chances = [0.25, 0.999_999];
  const signer = signerOf(ann);
  const signed = vi.spyOn(signer, 'signEvent');
  const sealing = { signer, now: T, random: () => chances.shift() as number };
  const wrap = await sealCopy(ordinaryRumor(A, B, 'When?', T), B, sealing);
  expect([signed.mock.calls[0]?.[0].created_at, wrap.created_at]).toEqual([T - DAY / 2, T - 2 * DAY + 1]);
});

/** A message of Ann to Ben, with one deliberate error. */
type Twist = {
  readonly rumor?: Partial<Rumor> & { readonly sig?: string };
  readonly id?: string;
  readonly seal?: Partial<UnsignedEvent>;
  readonly wrap?: Partial<UnsignedEvent>;
  readonly sealedBy?: Uint8Array;
};

function twisted({ rumor, id, seal, wrap, sealedBy = ann }: Twist): NostrEvent {
  // The id is dropped here and computed again from the changed fields. Otherwise a twisted rumor
  // would be rejected for its stale id and not for the twist.
  const { id: _own, ...plain } = ordinaryRumor(A, B, 'Are you there?', T);
  const changed = { ...plain, ...rumor };
  const inner = JSON.stringify({ id: id ?? eventId(changed), ...changed });
  // The reader derives the key from whoever signed the seal, so `sealedBy` must both encrypt and
  // sign. A seal by Cem then opens properly, and only the rumor's differing `pubkey` gives it
  // away.
  const content = encryptNip44(inner, conversationKey(sealedBy, B));
  const sealed = signEvent({ kind: SEAL_KIND, created_at: T, tags: [], content, ...seal }, sealedBy);
  // Cem's key stands in for the one-time key of a real wrap.
  const outer = encryptNip44(JSON.stringify(sealed), conversationKey(cem, B));
  return signEvent({ kind: GIFT_WRAP_KIND, created_at: T, tags: [['p', B]], content: outer, ...wrap }, cem);
}

/**
 * An end at `T` is already over at `T`, because `isExpiredByTag` compares with `<=`.
 */
const end = (at: number) => ['expiration', String(at)];
const invitation = [
  ['p', B],
  [INVITATION_TAG, '1', C],
];

// The rows go from messages that are shown, through those rejected after decryption, to wraps that
// are not opened. With ends at T + 7, T + 8 and T + 9 on the three layers, the earliest counts.
// Two expiration tags on one layer make `endOf` return 0, so that layer is over although both ends
// lie ahead. A lead of exactly one day is still accepted.
test.each<[string, Twist, object | null]>([
  ['as she writes it', {}, { kind: 'text' }],
  ['an empty signature, as some programs write it', { rumor: { sig: '' } }, { kind: 'text' }],
  ['a relay behind the reader', { wrap: { tags: [['p', B, 'wss://a.example']] } }, { kind: 'text' }],
  ['an end on the seal', { seal: { tags: [end(T + 9)] } }, { message: { expiresAt: T + 9 } }],
  [
    'several ends',
    { rumor: { tags: [['p', B], end(T + 7)] }, seal: { tags: [end(T + 9)] }, wrap: { tags: [['p', B], end(T + 8)] } },
    { message: { expiresAt: T + 7 } },
  ],
  ['a clock that is ahead', { rumor: { created_at: T + DAY } }, { message: { sentAt: T + DAY } }],
  ['an invitation', { rumor: { tags: invitation } }, { kind: 'invitation', rumor: { tags: invitation } }],
  ['a group', { rumor: { tags: [B, C].map((pubkey) => ['p', pubkey]) } }, { message: { members: [A, B, C].sort() } }],

  ['signed by somebody else', { sealedBy: cem }, { kind: 'nothing' }],
  ['the id of another message', { id: 'ab'.repeat(32) }, { kind: 'nothing' }],
  ['a signature', { rumor: { sig: 'ab'.repeat(64) } }, { kind: 'nothing' }],
  ['an invitation with an empty signature', { rumor: { sig: '', tags: invitation } }, { kind: 'nothing' }],
  ['a reader on the seal', { seal: { tags: [['p', B]] } }, { kind: 'nothing' }],
  ['for nobody', { rumor: { tags: [] } }, { kind: 'nothing' }],
  ['for others', { rumor: { tags: [['p', C]] } }, { kind: 'nothing' }],
  ['another kind', { rumor: { kind: 7 } }, { kind: 'nothing' }],
  ['a clock that is a week ahead', { rumor: { created_at: T + 7 * DAY } }, { kind: 'nothing' }],
  ['over', { rumor: { tags: [['p', B], end(T)] } }, { kind: 'nothing' }],
  ['two ends', { seal: { tags: [end(T + 9), end(T + 9)] } }, { kind: 'nothing' }],

  ['two readers on the wrap', { wrap: { tags: [B, C].map((pubkey) => ['p', pubkey]) } }, null],
  ['a wrap for somebody else', { wrap: { tags: [['p', C]] } }, null],
  ['a wrap that is over', { wrap: { tags: [['p', B], end(T)] } }, null],
  ['a wrap around nothing', { wrap: { content: 'aGVsbG8=' } }, null],
])('%s', async (_name, twist, expected) => {
  const opened = await arrives(twisted(twist), ben);
  // `toMatchObject` compares just the fields that a row names, so a row can state the one result
  // it is about.
  if (expected) expect(opened).toMatchObject(expected);
  else expect(opened).toBeNull();
});

it('says that the author is blocked, and then does not ask the signer again', async () => {
  expect(await arrives(twisted({}), ben, T, [A])).toEqual({ kind: 'blocked', pubkey: A });
  // The author is not blocked here, so the seal passes and the rumor is decrypted before Cem is
  // found among the members.
  const group = twisted({ rumor: { tags: [B, C].map((pubkey) => ['p', pubkey]) } });
  expect(await arrives(group, ben, T, [C])).toEqual({ kind: 'blocked', pubkey: C });
});

test('a signer’s own error says nothing about the message', async () => {
  const reader = { account: B, isBlocked: () => false, now: () => T };
  const asleep = new Error('timeout');
  // `toBe` demands the same error object. Turning it into `nothing` would mark a readable message
  // as rejected for good.
  await expect(openInboxCopy(twisted({}), { ...reader, decrypt: () => Promise.reject(asleep) })).rejects.toBe(asleep);
});

// The first answer is no NIP-44 payload. The second is signed with another key. The third has the
// right key and a valid signature, but an added tag makes it a different event from the one asked
// for.
test.each<[string, Partial<SealingSigner>]>([
  ['encrypt', { encrypt: async () => 'Are you there?' }],
  ['sign', { signEvent: async (event) => signEvent(event, cem) }],
  ['sign', { signEvent: async (event) => signEvent({ ...event, tags: [['client', 'signer']] }, ann) }],
])('refuses any other answer from a signer that is asked to %s', async (step, part) => {
  const sealing = { signer: { ...signerOf(ann), ...part }, now: T, random: Math.random };
  await expect(sealCopy(ordinaryRumor(A, B, 'Hello', T), B, sealing)).rejects.toMatchObject({ step });
});
