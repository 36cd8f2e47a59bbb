import { expect, test } from 'vitest';
import { newSecretKey, publicKeyOf } from '../crypto/nostr-keys.ts';
import { type NostrEvent, signEvent } from './event.ts';
import { copyEvents, eventsInCopy } from './event-copies.ts';

const NOW = 1_767_225_600;

const author = newSecretKey();
const TERMS = { account: publicKeyOf(author), subject: 'rooms' } as const;
const events = Array.from({ length: 40 }, (_, index) =>
  signEvent({ kind: 30_078, created_at: index, tags: [['d', `"${index}"`]], content: 'x'.repeat(1_500) }, author),
);
const read = (copies: readonly NostrEvent[], isWanted = (_event: NostrEvent) => true) =>
  copies.flatMap((copy) => eventsInCopy(copy, TERMS, isWanted));

test('copies bring back all events, and relays take them', () => {
  const long = signEvent({ kind: 30_078, created_at: 99, tags: [], content: 'x'.repeat(60_000) }, author);
  const copies = copyEvents([...events, long], TERMS, newSecretKey(), NOW);
  expect(read(copies)).toEqual([...events, long]);
  expect(copies).toHaveLength(4);
  for (const copy of copies) expect(JSON.stringify(['EVENT', copy]).length).toBeLessThan(65_536);
  expect(copies.flatMap((copy) => eventsInCopy(copy, { ...TERMS, subject: 'boards' }, () => true))).toEqual([]);
});

test('a stranger’s copy brings nothing that the account has not signed, and takes no time to check', () => {
  const [first, second] = events as [NostrEvent, NostrEvent];
  const strangers = signEvent({ kind: 30_078, created_at: 1, tags: [], content: '' }, newSecretKey());
  const forged = { ...second, content: 'forged' };
  expect(read(copyEvents([first, strangers, forged, second], TERMS, newSecretKey(), NOW))).toEqual([first]);
  const noise = { ...strangers, tags: [['l', 'quendle.copies.v1.rooms']], content: '{"length":9}' };
  expect(read([noise])).toEqual([]);
});
