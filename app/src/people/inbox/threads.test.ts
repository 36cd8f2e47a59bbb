/*
 * Runs one list of kept messages through inboxThreads and checks first the order and counts of the
 * threads, then the order of messages within them.
 */
import { expect, test } from 'vitest';
import type { KeptMessage } from './kept-copies.ts';
import { inboxThreads } from './threads.ts';

const ANN = 'a'.repeat(64);
const [BEN, CEM, DAN, EWA] = ['b', 'c', 'd', 'e'].map((digit) => digit.repeat(64)) as [string, string, string, string];

/**
 * The author is the peer unless given, so a message counts as received. What is left of `more`
 * lands beside `message`, where inboxThreads reads `isRead` and `sendStatus`.
 */
function said(id: string, peer: string, sentAt: number, more: Partial<KeptMessage> & { author?: string } = {}) {
  const { author = peer, ...kept } = more;
  const message = { id, author, peer, sentAt, text: id, members: [ANN, peer] };
  return { message, copy: { id, created_at: 0 }, ...kept };
}

test('unread threads come first, then those in which Ann writes most, then the newest', () => {
  const kept: readonly KeptMessage[] = [
    said('2', BEN, 5, { isRead: true }),
    said('1', BEN, 5, { isRead: true }),
    said('3', CEM, 1, { isRead: true }),
    said('4', CEM, 2, { author: ANN, sendStatus: 'sent' }),
    said('5', DAN, 3),
    said('6', EWA, 4),
    said('7', EWA, 100),
  ];
  // Dan is blocked, and message 7, sent at 100, is not due at 10, which leaves Ewa one unread
  // message.
  const threads = inboxThreads(kept, { account: ANN, now: 10, isBlocked: (pubkey) => pubkey === DAN });
  // Cem precedes Ben although his last message is older (2 against 5): among read threads, `sent`
  // is compared before time.
  expect(threads.map(({ peer, unread, sent }) => [peer, unread, sent])).toEqual([
    [EWA, 1, 0],
    [CEM, 0, 1],
    [BEN, 0, 0],
  ]);
  // Messages 1 and 2 were both sent at 5, so their ids decide.
  expect(threads.flatMap(({ messages }) => messages.map(({ id }) => id))).toEqual(['6', '3', '4', '1', '2']);
});
