import { expect, test } from 'vitest';
import { fromBase64url, fromUtf8, toBase64url, utf8 } from '../crypto/bytes.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { signEvent } from '../nostr/event.ts';
import { readContactCard, signContactCard } from './contact-card.ts';
import { isDisplayName } from './display-name.ts';

const T = 1_767_225_600;
const [annSk, benSk, ephemeralSecret] = [1, 2, 3].map((byte) => new Uint8Array(32).fill(byte)) as [
  Uint8Array,
  Uint8Array,
  Uint8Array,
];
const [p, rz] = [annSk, benSk].map(publicKeyOf) as [string, string];
const own = { p, rz, ephemeralSecret, name: 'Ann', relays: ['wss://relay.example/'], lifeSeconds: 604_800, now: T };
const sign = async (event: Parameters<typeof signEvent>[0]) => signEvent(event, annSk, new Uint8Array(32));

test('a card is written in the same form as by other programs, and read from any link', async () => {
  const text = await signContactCard(own, sign);
  const event = JSON.parse(fromUtf8(fromBase64url(text)));
  expect([event.id, text.length]).toEqual(['8dfca9e685f9d0577e9ba8736e5a87d141ab5643719fc9d27a03d54f3370f8d4', 804]);
  const card = { p, rz, eph: publicKeyOf(ephemeralSecret), name: 'Ann', relays: own.relays, boxes: [] };
  const answer = { ok: true, card: { ...card, issued: T, expires: T + 604_800 } };
  expect(readContactCard(`https://quendle.example/j/#${text}`, T)).toEqual(answer);
  await expect(signContactCard(own, async (wanted) => signEvent(wanted, benSk))).rejects.toThrow('signer changed');
});

test('a card that is incomplete, expired or not signed gives no contact', async () => {
  const text = await signContactCard(own, sign);
  const event = JSON.parse(fromUtf8(fromBase64url(text)));
  const encode = (changed: object) => toBase64url(utf8(JSON.stringify({ ...event, ...changed })));
  const body = (changed: object) => encode({ content: JSON.stringify({ ...JSON.parse(event.content), ...changed }) });
  const lasting = (seconds: number) =>
    toBase64url(utf8(JSON.stringify(signEvent({ ...event, tags: [['expiration', String(T + seconds)]] }, annSk))));
  const month = 2_592_000;
  const refused: [string, number, number, string][] = [
    ['', T, 1, 'size'],
    ['nothing', T, 1, 'decode'],
    [encode({ kind: 1 }), T, 1, 'version'],
    [body({ name: ' Ann' }), T, 2, 'name'],
    [body({ relays: ['http://relay.example/'] }), T, 2, 'relays'],
    [body({ attest: 'a b' }), T, 2, 'attest'],
    [body({ bond: {} }), T, 2, 'bond'],
    [body({ boxes: [{ p, claim: rz, card: '!' }] }), T, 2, 'box card'],
    [encode({ tags: [] }), T, 2, 'tags'],
    [text, T + 604_800, 3, 'expired'],
    [text, T - 301, 3, 'issued in the future'],
    [lasting(month + 1), T, 3, 'expiry window'],
    [body({ name: 'Ben' }), T, 4, 'signature'],
  ];
  for (const [link, now, step, reason] of refused) {
    expect(readContactCard(link, now), reason).toEqual({ ok: false, step, reason });
  }
  expect([readContactCard(lasting(month), T).ok, readContactCard(text, T - 300).ok]).toEqual([true, true]);
});

test('a name is accepted only when all of it is visible', () => {
  const good = ['Ann', 'Zoë O’Neill', '李小龙', '👩‍👩‍👧', '🏴󠁧󠁢󠁳󠁣󠁴󠁿', '!'];
  const bad = [
    '',
    ' Ann',
    'Ann\u00a0Lee',
    'Ann\u200b',
    'A\u200dB',
    '\u202eAnn',
    `a${'\u0301'.repeat(5)}`,
    'a'.repeat(101),
    '\u0301',
  ];
  expect(good.map(isDisplayName)).toEqual(good.map(() => true));
  expect(bad.map(isDisplayName)).toEqual(bad.map(() => false));
});
