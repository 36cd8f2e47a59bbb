import { expect, test } from 'vitest';
import { publicKeyOf } from '../../../../../lib/crypto/nostr-keys.ts';
import { encodeRoomLink } from '../../../../../lib/room/links/room-link.ts';
import { nextMeeting, readWeeklyLink, weeklyLink } from './weekly-link.ts';

const key = new Uint8Array(32).fill(3);
const zeros = new Uint8Array(32);
const invitation = {
  bearer: Uint8Array.from({ length: 32 }, (_, index) => 64 + index),
  inviter: publicKeyOf(key),
  persistent: true,
};
const invite = { invitation, relays: ['wss://relay.example/'], iceUrls: [] };
const room = encodeRoomLink('https://quendle.example/j/', invite);
const evening = { title: 'Garden evening', first: '2026-01-05T20:00', zone: 'Europe/Berlin', minutes: 60 };

test('a meeting travels in a link that the host has signed', () => {
  expect(room).toHaveLength(246);
  const link = weeklyLink(room, evening, key, zeros);
  expect(link).toMatch(/^https:\/\/quendle\.example\/n\/weekly\.html#title=Garden\+evening&first=/);
  expect(link.split('&sig=')[1]).toBe(
    'b259bd011c9d7555a00a96db9cfc7aac96b7227c5993c98c81e228e1ee039c0e619fb3e28996c2b4429a7abbca5ca5dd32ec7f244228054e4c02ffeaa306aafe',
  );
  expect(readWeeklyLink(link)).toEqual({ ...evening, invite: room.split('#')[1] });
  expect(readWeeklyLink(link.replace('minutes=60', 'minutes=90'))).toBeNull();
  expect(readWeeklyLink(room)).toBeNull();
});

test.each([
  [{ title: ' ' }, 'Enter a short meeting name.'],
  [{ first: '2026-01-05' }, 'Choose a start date and time.'],
  [{ first: '2026-02-30T20:00' }, 'Choose a start date and time.'],
  [{ first: '2026-03-29T02:30' }, 'That local time is skipped when the clocks change. Choose another time.'],
  [{ zone: 'Europe/Nowhere' }, 'Choose a time zone.'],
  [{ minutes: Number.NaN }, 'Choose a duration between 1 minute and 24 hours.'],
  [{ minutes: 1441 }, 'Choose a duration between 1 minute and 24 hours.'],
])('%j is refused', (change, sentence) => {
  expect(() => weeklyLink(room, { ...evening, ...change }, key)).toThrow(sentence);
});

test('the repeated hour of autumn and other names of a zone are taken, another key or a pairing link is not', () => {
  weeklyLink(room, { ...evening, first: '2026-10-25T02:30' }, key);
  weeklyLink(room, { ...evening, zone: 'Asia/Kolkata' }, key);
  expect(() => weeklyLink(room, evening, new Uint8Array(32).fill(4))).toThrow('Only the room host');
  const pairing = encodeRoomLink('https://quendle.example/j/', { ...invite, pairingCode: zeros });
  expect(() => weeklyLink(pairing, evening, key)).toThrow('Use a group invitation to schedule a meeting.');
});

test('it stays at its hour when clocks change, and is the next one once the last has ended', () => {
  const next = (now: string) => new Date(nextMeeting(evening, Date.parse(now))).toISOString();
  expect(next('2025-12-01T00:00Z')).toBe('2026-01-05T19:00:00.000Z');
  expect(next('2026-01-05T19:59Z')).toBe('2026-01-05T19:00:00.000Z');
  expect(next('2026-01-05T20:00Z')).toBe('2026-01-12T19:00:00.000Z');
  expect(next('2026-03-31T00:00Z')).toBe('2026-04-06T18:00:00.000Z');
  // on one Sunday of the year there is no 2:30, and on another there are two
  const night = { ...evening, first: '2026-03-22T02:30' };
  for (const [now, expected] of [
    ['2026-03-28T00:00Z', '2026-03-29T01:30:00.000Z'],
    ['2026-10-24T00:00Z', '2026-10-25T00:30:00.000Z'],
    // it is over when the clocks show its hour again
    ['2026-10-25T01:35Z', '2026-11-01T01:30:00.000Z'],
  ] as const) {
    expect(new Date(nextMeeting(night, Date.parse(now))).toISOString()).toBe(expected);
  }
});
