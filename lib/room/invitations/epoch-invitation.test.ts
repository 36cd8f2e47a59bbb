/*
 * Pins the stored forms of epoch invitations and their links, and the inputs that are refused.
 * Fixed byte sequences make keys and ids repeatable, so the first test can compare with stored
 * values, while the refusal tests mostly start from a valid value and change one part. The room id
 * comes from seq(0) but the current secret is seq(32), which is allowed because the shared parts
 * are at epoch 1.
 */
import { expect, test } from 'vitest';
import { toHex } from '../../crypto/bytes.ts';
import { encryptNip44 } from '../../crypto/nip44.ts';
import { newSecretKey, publicKeyOf } from '../../crypto/nostr-keys.ts';
import { signEvent } from '../../nostr/event.ts';
import { deriveRoom } from '../room-keys.ts';
import {
  decodeEpochInvitation,
  deriveEpochInvitationKey,
  encodeEpochInvitation,
  epochInvitation,
  prepareEpochInvitation,
  type WelcomeParts,
} from './epoch-invitation.ts';
import { encodeEpochInvitationLink, parseEpochInvitationLink } from './epoch-invitation-link.ts';
import events from './invitation-events.json' with { type: 'json' };
import { decodeInvitationRetirementNotice } from './retirement.ts';

const now = 1_800_000_000;
/**
 * Gives 32 consecutive byte values, so seq(64) holds 64 to 95.
 */
const seq = (first: number) => Uint8Array.from({ length: 32 }, (_, index) => first + index);
const authoritySk = new Uint8Array(32).fill(4, 31);
const invitation = epochInvitation(seq(64), publicKeyOf(authoritySk));
const { roomId } = deriveRoom(seq(0));
const welcomeParts: WelcomeParts = { authoritySk, roomId, current: { epoch: 1, secret: seq(32) }, now };

const FRAGMENT =
  'eyJ2Ijo0LCJqIjoiUUVGQ1EwUkZSa2RJU1VwTFRFMU9UMUJSVWxOVVZWWlhXRmxhVzF4ZFhsOCIsImgiOiJlNDkzZGJmMWMxMGQ4MGYzNTgxZTQ5MDQ5MzBiMTQwNGNjNmMxMzkwMGVlMDc1ODQ3NGZhOTRhYmU4YzRjZDEzIiwiciI6WyJ3c3M6Ly9yZWxheS5leGFtcGxlLyJdLCJuIjoiVGVhIGJvYXJkIn0';

test('reads and writes the same form as other programs', () => {
  expect(toHex(deriveEpochInvitationKey(invitation))).toBe(
    'fe80c4c52fdde4611d6bb9a2c89b78a84649fe8c3682212f65bd22d044fa2392',
  );
  expect(decodeEpochInvitation(events.welcome, invitation)).toMatchObject({
    roomId,
    authority: invitation.inviter,
    current: { epoch: 1, secret: seq(32) },
  });
  const link = { invitation, relays: ['wss://relay.example/'], name: 'Tea board' };
  // The name goes in with stray white space and must be written as Tea board, because the parser
  // refuses a name that sanitising would change.
  expect(encodeEpochInvitationLink('https://example.org/b/', { ...link, name: ' Tea \n board' })).toBe(
    `https://example.org/b/#${FRAGMENT}`,
  );
  expect(parseEpochInvitationLink(`https://example.org/b/#${FRAGMENT}`)).toEqual(link);
});

test('a new invitation comes with its welcome and ends the one before', () => {
  const app = { board: 'tea', created: 1 };
  const {
    invitation: next,
    welcome,
    retirement,
  } = prepareEpochInvitation({ ...welcomeParts, app, previous: invitation });
  const { current } = welcomeParts;
  expect(decodeEpochInvitation(welcome, next)).toEqual({ roomId, authority: next.inviter, current, app });
  // The new bearer is random, so the old invitation does not match the new welcome.
  expect(decodeEpochInvitation(welcome, invitation)).toBeNull();
  expect(retirement && decodeInvitationRetirementNotice(retirement, invitation)).toMatchObject({ ended: false });
  // Without a previous invitation the property is absent, not merely undefined.
  expect(prepareEpochInvitation(welcomeParts)).not.toHaveProperty('retirement');
});

test('does not write a welcome that could not be read', () => {
  const strange = epochInvitation(seq(64), publicKeyOf(newSecretKey()));
  // In the epoch zero case seq(32) fails because the room id was derived from seq(0). In the last
  // case the 128 letters take 2 bytes each, 256 in all, and the 11 characters of JSON around them
  // make 267, although the text has only 139 characters.
  const refused: [object, string][] = [
    [{ invitation: strange }, 'authority key does not match invitation'],
    [{ roomId: roomId.toUpperCase() }, 'invalid room id'],
    [{ current: { epoch: 1_000_001, secret: seq(32) } }, 'invalid current epoch'],
    [{ current: { epoch: 0, secret: seq(32) } }, 'epoch zero secret does not bind room id'],
    [{ now: 1.5 }, 'invalid invitation time'],
    [{ app: { text: 'ö'.repeat(128) } }, 'app JSON exceeds 256 UTF-8 bytes'],
  ];
  for (const [parts, message] of refused) {
    expect(() => encodeEpochInvitation({ ...welcomeParts, invitation, ...parts })).toThrow(message);
  }
  expect(() => prepareEpochInvitation({ ...welcomeParts, previous: strange })).toThrow(
    'previous invitation has another authority',
  );
});

test('a welcome is valid in only one form', () => {
  const good = { v: 4, room: roomId, epoch: 0, secret: 'AAECAwQFBgcICQoLDA0ODxAREhMUFRYXGBkaGxwdHh8' };
  const tags = [['d', events.welcome.tags[0]?.[1] ?? '']];
  // Encrypts and signs the given body with the right keys, so a refused variant fails for its own
  // change and not for a bad signature.
  const sign = (body: object, more: object = {}) => {
    const content = encryptNip44(JSON.stringify(body), deriveEpochInvitationKey(invitation));
    return signEvent({ kind: 1463, created_at: now, tags, content, ...more }, authoritySk);
  };
  const event = sign(good);
  expect(decodeEpochInvitation(event, invitation)?.current).toEqual({ epoch: 0, secret: seq(0) });
  // The secret ending in 9 stands for the same 32 bytes as the one ending in 8: its 43 characters
  // carry 258 bits, and the 9 sets one of the 2 spare ones. The copy with a later created_at keeps
  // the id and signature of the original, which no longer fit.
  const others: unknown[] = [
    sign({ ...good, more: 1 }),
    sign({ ...good, v: 3 }),
    sign({ ...good, secret: `${good.secret.slice(0, -1)}9` }),
    sign({ ...good, secret: 'ICEiIyQlJicoKSorLC0uLzAxMjM0NTY3ODk6Ozw9Pj8' }),
    sign({ ...good, app: null }),
    sign(good, { tags: [...tags, ['expiration', '1900000000']] }),
    sign(good, { kind: 1461 }),
    { ...event, created_at: now + 1 },
    { ...event, sig: event.sig.toUpperCase() },
    null,
  ];
  for (const other of others) expect(decodeEpochInvitation(other, invitation)).toBeNull();
});

test('a link is accepted as a whole or refused', () => {
  const fields = JSON.parse(Buffer.from(FRAGMENT, 'base64url').toString());
  // A string replaces the whole fragment, while an object overrides fields of the valid one. The
  // bearer QEFC is well-formed text but decodes to only 3 bytes, so it passes the base64url reader
  // and is refused for its length.
  const refused: [object | string, string][] = [
    [`${FRAGMENT.slice(0, -1)}1`, 'invalid epoch invitation link'],
    ['', 'invalid epoch invitation link'],
    ['A'.repeat(16_388), 'invalid epoch invitation link'],
    [{ v: 3 }, 'invalid epoch invitation link'],
    [{ more: 1 }, 'invalid epoch invitation link'],
    [{ j: `${fields.j.slice(0, -1)}9` }, 'noncanonical epoch invitation bearer'],
    [{ j: '?' }, 'invalid epoch invitation bearer'],
    [{ j: 'QEFC' }, 'invalid epoch invitation'],
    [{ h: fields.h.toUpperCase() }, 'invalid epoch invitation'],
    [{ r: Array.from({ length: 9 }, (_, index) => `wss://${index}.example`) }, 'join URL carries too many relay hints'],
    [{ r: ['ws://relay.example/'] }, 'invalid relay hint'],
    [{ r: [...fields.r, ...fields.r] }, 'duplicate relay hint'],
    [{ n: ' Tea' }, 'invalid epoch invitation name'],
  ];
  for (const [change, message] of refused) {
    const text = JSON.stringify({ ...fields, ...Object(change) });
    const fragment = typeof change === 'string' ? change : Buffer.from(text).toString('base64url');
    // An Error object makes toThrow compare the whole message. A plain string would match a part,
    // and the message for a wrong bearer length is also the start of the one for a bad link.
    expect(() => parseEpochInvitationLink(`https://example.org/#${fragment}`), message).toThrow(new Error(message));
  }
});
