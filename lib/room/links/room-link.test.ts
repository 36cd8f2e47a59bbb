import { expect, test } from 'vitest';
import { toBase64url, utf8 } from '../../crypto/bytes.ts';
import type { RoomInvitation } from '../invitations/invitation.ts';
import { decodeJoinUrl, encodeJoinUrl, encodeRoomLink, parseRoomLink, type RoomLinkParts } from './room-link.ts';

const base = 'https://app.example/j/';
const seq = (first: number) => Uint8Array.from({ length: 32 }, (_, index) => first + index);
const key = (digit: string) => digit.repeat(64);

const inviter = '1b84c5567b126440995d3ed5aaba0565d71e1834604819ff9c17f5e9d5dd078f';
const group: RoomInvitation = { bearer: seq(64), inviter, persistent: true };
const personal: RoomInvitation = { ...group, persistent: false };
const relays = ['wss://relay.example/'];
const nothingElse = { policy: null, name: null, pairingCode: null, pairingPerson: null };

const linkOf = (fields: unknown) => `${base}#${toBase64url(utf8(JSON.stringify(fields)))}`;
const personalFields = { v: 2, j: toBase64url(seq(64)), h: inviter };

test('links are written in the form that every program reads', () => {
  const known: [RoomLinkParts, string][] = [
    [
      { invitation: group, relays, iceUrls: [], name: 'Saturday workshop' },
      'eyJ2IjozLCJqIjoiUUVGQ1EwUkZSa2RJU1VwTFRFMU9UMUJSVWxOVVZWWlhXRmxhVzF4ZFhsOCIsImgiOiIxYjg0YzU1NjdiMTI2NDQwOTk1ZDNlZDVhYWJhMDU2NWQ3MWUxODM0NjA0ODE5ZmY5YzE3ZjVlOWQ1ZGQwNzhmIiwiciI6WyJ3c3M6Ly9yZWxheS5leGFtcGxlLyJdLCJpIjpbXSwibiI6IlNhdHVyZGF5IHdvcmtzaG9wIn0',
    ],
    [
      { secret: seq(0), relays, iceUrls: [] },
      'eyJzIjoiQUFFQ0F3UUZCZ2NJQ1FvTERBME9EeEFSRWhNVUZSWVhHQmthR3h3ZEhoOCIsInIiOlsid3NzOi8vcmVsYXkuZXhhbXBsZS8iXSwiaSI6W119',
    ],
    [
      {
        invitation: {
          ...personal,
          inviter: 'e493dbf1c10d80f3581e4904930b1404cc6c13900ee0758474fa94abe8c4cd13',
          authority: '79be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798',
        },
        relays: [],
        iceUrls: [],
      },
      'eyJ2Ijo1LCJqIjoiUUVGQ1EwUkZSa2RJU1VwTFRFMU9UMUJSVWxOVVZWWlhXRmxhVzF4ZFhsOCIsImgiOiJlNDkzZGJmMWMxMGQ4MGYzNTgxZTQ5MDQ5MzBiMTQwNGNjNmMxMzkwMGVlMDc1ODQ3NGZhOTRhYmU4YzRjZDEzIiwibyI6Ijc5YmU2NjdlZjlkY2JiYWM1NWEwNjI5NWNlODcwYjA3MDI5YmZjZGIyZGNlMjhkOTU5ZjI4MTViMTZmODE3OTgiLCJyIjpbXSwiaSI6W119',
    ],
  ];
  for (const [parts, fragment] of known) {
    expect(encodeRoomLink(base, parts)).toBe(`${base}#${fragment}`);
    expect(parseRoomLink(`${base}#${fragment}`)).toEqual({ ...nothingElse, invitation: null, secret: null, ...parts });
  }
});

test('the plain form has the secret, and every reader of links accepts it', () => {
  const room = { secret: seq(0), relays, policy: { tier: 'open', members: [key('a')] } } as const;
  const link = encodeJoinUrl(base, room);
  expect(decodeJoinUrl(link)).toEqual(room);
  expect(parseRoomLink(link)).toMatchObject(room);
  expect(decodeJoinUrl(linkOf({ s: toBase64url(seq(0)), r: ['ws://far.example/', ...relays] })).relays).toEqual(relays);
  expect(() => encodeJoinUrl(base, { ...room, secret: seq(0).subarray(1) })).toThrow('room secret must be 32 bytes');
  expect(() => decodeJoinUrl(linkOf(personalFields))).toThrow('join URL carries a malformed secret');
  const many = { s: toBase64url(seq(0)), r: Array.from({ length: 9 }, () => relays[0]) };
  expect(() => decodeJoinUrl(linkOf(many))).toThrow('join URL carries too many relay hints');
});

test('a link returns everything that was written into it', () => {
  const whole: RoomLinkParts = {
    relays,
    iceUrls: ['stun:stun.example:3478'],
    policy: { tier: 'open', members: [key('a')] },
    name: 'Tea',
    pairingCode: seq(0).subarray(0, 16),
    pairingPerson: key('c'),
    invitation: personal,
    secret: null,
  };
  expect(parseRoomLink(encodeRoomLink(base, whole))).toEqual(whole);
  const approved = {
    ...whole,
    pairingCode: null,
    pairingPerson: null,
    invitation: { ...personal, ownerApprovedRoom: key('b') },
  };
  expect(parseRoomLink(encodeRoomLink(base, approved))).toEqual(approved);
  // an inviter who is also the authority need not be named again
  const plain = encodeRoomLink(base, { ...whole, invitation: { ...personal, authority: inviter.toUpperCase() } });
  expect(plain).toBe(encodeRoomLink(base, whole));
});

test('unsafe hints are dropped, and the others stay as they are written', () => {
  const link = parseRoomLink(
    linkOf({
      ...personalFields,
      r: [
        'WSS://relay.example',
        'ws://relay.example',
        'ws://127.0.0.1:7000',
        7,
        'WSS://relay.example',
        'https://a.example',
      ],
      i: ['TURN:turn.example', 'https://turn.example', `stun:${'a'.repeat(2044)}`],
      n: ' \u200b ',
    }),
  );
  expect(link).toMatchObject({
    relays: ['WSS://relay.example', 'ws://127.0.0.1:7000'],
    iceUrls: ['TURN:turn.example'],
    name: null,
  });
  expect(parseRoomLink(linkOf({ ...personalFields, r: 'wss://relay.example' })).relays).toEqual([]);
});

test('says what is wrong with a link', () => {
  const approved = { ...personalFields, v: 8, m: key('b') };
  const ofLength = (length: number) => {
    // three bytes make four characters, so blanks can fill the text up to any full length
    const text = JSON.stringify(personalFields);
    return `${base}#${toBase64url(utf8(text.padEnd((length * 3) / 4)))}`;
  };
  expect(parseRoomLink(ofLength(16_384)).invitation).toEqual(personal);

  const cases: [string, string][] = [
    ['', 'join URL has no fragment'],
    ['Saturday workshop', 'join URL has no fragment'],
    [base, 'join URL has no fragment'],
    [`${ofLength(16_384)}A`, 'join URL fragment is too large'],
    [`${base}#settings`, 'join URL fragment is not valid'],
    [linkOf([]), 'join URL fragment is not valid'],
    [linkOf({ ...personalFields, v: 4 }), 'join URL uses an unsupported version'],
    [linkOf({ ...approved, m: 'b' }), 'join URL carries a malformed owner-approved invitation'],
    [linkOf({ ...approved, c: '00' }), 'join URL carries a malformed owner-approved invitation'],
    [linkOf({ ...personalFields, r: Array(9).fill('http://a.example') }), 'join URL carries too many relay hints'],
    [linkOf({ ...personalFields, i: Array(9).fill('stun:a') }), 'join URL carries too many ICE hints'],
    [linkOf({ ...personalFields, a: 1 }), 'join URL carries a malformed access policy'],
    [linkOf({ ...personalFields, c: '0' }), 'join URL carries a malformed pairing code'],
    [linkOf({ ...personalFields, c: '00', u: 'ann' }), 'join URL carries a malformed pairing code'],
    [linkOf({ ...personalFields, j: 1 }), 'join URL carries a malformed invitation'],
    [linkOf({ ...personalFields, j: '=' }), 'join URL carries a malformed invitation'],
    [linkOf({ ...personalFields, j: 'AAAA' }), 'invitation bearer must be 32 bytes'],
    [linkOf({ ...personalFields, h: 'a' }), 'inviter pubkey must be 32-byte hex'],
    [linkOf({ ...personalFields, v: 5, o: inviter.toUpperCase() }), 'join URL carries a malformed invitation'],
    [linkOf({ ...personalFields, v: undefined }), 'join URL carries neither an invitation nor a secret'],
    [linkOf({ s: 'AAAA' }), 'join URL carries a malformed secret'],
  ];
  for (const [link, message] of cases) expect(() => parseRoomLink(link), link.slice(0, 200)).toThrow(message);
});

test('does not write a link that could not be read', () => {
  const approved = { ...personal, ownerApprovedRoom: key('b') };
  const hints = { relays, iceUrls: [] };
  const cases: [RoomLinkParts, string][] = [
    [hints, 'a room link needs an invitation or a secret'],
    [{ ...hints, invitation: { ...group, authority: key('a') } }, 'a group link cannot name another authority'],
    [{ ...hints, invitation: { ...personal, authority: 'a' } }, 'room authority must be 32-byte hex'],
    [{ ...hints, invitation: approved, pairingCode: seq(0) }, 'a malformed owner-approved invitation'],
    [{ ...hints, invitation: { ...approved, persistent: true } }, 'a malformed owner-approved invitation'],
    [{ ...hints, invitation: group, relays: Array(9).fill(relays[0]) }, 'join URL carries too many relay hints'],
    [
      {
        invitation: group,
        relays: Array.from({ length: 8 }, (_, i) => `wss://${i}.example/${'a'.repeat(2000)}`),
        iceUrls: [],
      },
      'room link fragment is too large',
    ],
  ];
  for (const [parts, message] of cases) expect(() => encodeRoomLink(base, parts)).toThrow(message);
});
