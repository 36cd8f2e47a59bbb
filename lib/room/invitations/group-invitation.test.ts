/*
 * Checks that writing and reading a group invitation agree with each other and with events stored
 * in a JSON file. The first test reads the stored events and altered copies of them, and the
 * second writes settings and reads them back. The third decrypts a good event, changes its body or
 * tags and signs it again with the inviter's key. It therefore reaches the checks that come after
 * the signature, which the first test's changes never get to.
 */
import { expect, test } from 'vitest';
import { randomBytes, toHex } from '../../crypto/bytes.ts';
import { decryptNip44, encryptNip44 } from '../../crypto/nip44.ts';
import { type NostrEvent, signEvent } from '../../nostr/event.ts';
import { decodePersistentInvitation, encodePersistentInvitation } from './group-invitation.ts';
import { createRoomInvitation, roomInvitation } from './invitation.ts';
import events from './invitation-events.json' with { type: 'json' };
import { deriveGroupInvitationKey } from './invitation-keys.ts';
import { decodeInvitationRetirementNotice, retirementError } from './retirement.ts';

const now = 1_767_225_600;
/**
 * The bytes 0 to 31, which are also the secret that the stored invitation has to yield.
 */
const secret = Uint8Array.from({ length: 32 }, (_, index) => index);
const whole = {
  endsAt: now + 3600,
  destruct: true,
  relays: ['wss://relay.example/'],
  storage: ['https://files.example'],
};

/** The events of a room that another implementation wrote. */
const known = roomInvitation(
  Uint8Array.from({ length: 32 }, (_, index) => 64 + index),
  events.groupInvitation.pubkey,
  true,
);

test('reads the invitation of another implementation, and none that was changed on the way', () => {
  // If the event is refused, the fallback of 31 bytes gives 62 hex digits instead of 64, so the
  // comparison fails.
  expect(toHex(decodePersistentInvitation(events.groupInvitation, known)?.secret ?? secret.subarray(1))).toBe(
    toHex(secret),
  );
  const ended = decodeInvitationRetirementNotice(events.retirementEnded, known);
  expect(ended).toEqual({ ended: true, destruct: false });
  expect(ended && retirementError(ended).message).toBe('this room was ended by the person who started it');

  const otherLink = createRoomInvitation(true).invitation;
  // For an invitation, the changed `d` tag and the foreign author fail the comparison with the
  // link. The changed content and signature get past that and fail the verification.
  const changes: ((event: NostrEvent) => NostrEvent)[] = [
    (event) => ({ ...event, content: event.content.replace(/.$/, ' ') }),
    (event) => ({ ...event, tags: [['d', toHex(secret)]] }),
    (event) => ({ ...event, sig: event.sig.replace(/.$/, (digit) => (digit === '0' ? '1' : '0')) }),
    (event) => ({ ...event, pubkey: otherLink.inviter }),
  ];
  for (const change of changes) {
    expect(decodePersistentInvitation(change(events.groupInvitation), known)).toBeNull();
    expect(decodeInvitationRetirementNotice(change(events.retirementEnded), known)).toBeNull();
  }
  // These events are intact, but their author is not the inviter of the other link.
  expect(decodePersistentInvitation(events.groupInvitation, otherLink)).toBeNull();
  expect(decodeInvitationRetirementNotice(events.retirementEnded, otherLink)).toBeNull();
});

test('has the room and its lasting settings', () => {
  const { invitation, inviterSk } = createRoomInvitation(true);
  const write = (settings: object) => encodePersistentInvitation({ invitation, inviterSk, secret, now, ...settings });
  expect(decodePersistentInvitation(write(whole), invitation)).toEqual({ secret, ...whole });
  // The writer leaves these values out of the JSON, and the reader has to bring them back as null
  // and false.
  const nothing = { endsAt: null, destruct: false, relays: null, storage: null };
  expect(decodePersistentInvitation(write(nothing), invitation)).toEqual({ secret, ...nothing });

  const long = (index: number) => `wss://relay.example/${index}${'a'.repeat(2000)}`;
  // Each entry replaces one valid part. In the last, eight addresses of over 2000 characters make
  // more than 16,000 bytes before encryption, and base64 adds a third to that.
  const refused: [object, string][] = [
    [{ inviterSk: randomBytes(32) }, 'only the inviter can publish a group invitation'],
    [{ endsAt: now }, 'a room cannot end in the past'],
    [{ relays: [] }, 'a room relay list needs at least one relay'],
    [{ relays: Array.from({ length: 8 }, (_, index) => long(index)) }, 'over the 16384 a strict reader accepts'],
  ];
  for (const [settings, message] of refused) expect(() => write(settings)).toThrow(message);
});

test('refuses an invitation in which the inviter signed contradictory fields', () => {
  const { invitation, inviterSk } = createRoomInvitation(true);
  const key = deriveGroupInvitationKey(invitation);
  const good = encodePersistentInvitation({ invitation, inviterSk, secret, now, ...whole });
  const body = JSON.parse(decryptNip44(good.content, key));
  // Signs with the inviter's real key, so that a null comes from the checks of the body or the
  // tags, not from the signature.
  const sign = (changes: object, tags = good.tags) => {
    const content = encryptNip44(JSON.stringify({ ...body, ...changes }), key);
    return decodePersistentInvitation(signEvent({ ...good, tags, content }, inviterSk), invitation);
  };
  const [id = []] = good.tags;
  expect(sign({})).not.toBeNull();
  // The reader compares an expiration tag with `ends` only if there is one.
  expect(sign({}, [id]), 'an end without the tag').not.toBeNull();

  // Each entry spoils one field of a good body. `ends` is once a second later than the tag and
  // once missing while the tag remains. `destruct: false` is refused because the format knows only
  // true or no field.
  const wrong = [
    { v: 4 },
    { room: toHex(secret) },
    { secret: 'AAAA' },
    { ends: whole.endsAt + 1 },
    { ends: undefined },
    { destruct: false },
    { relays: ['wss://relay.example'] },
    { storage: 'https://files.example' },
  ];
  for (const changes of wrong) expect(sign(changes), JSON.stringify(changes)).toBeNull();
  expect(sign({}, [...good.tags, id]), 'two identifiers').toBeNull();
  // The second tag repeats the right time, and the event is refused all the same.
  expect(sign({}, [...good.tags, ['expiration', String(whole.endsAt)]]), 'two ends').toBeNull();
});
