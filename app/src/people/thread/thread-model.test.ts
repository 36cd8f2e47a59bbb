/*
 * Checks how stored messages and those written here merge into one list with days, groups and
 * delivery words. Builders make both kinds, and linesOf flattens the result of threadLines to
 * short strings, so that a whole thread can be compared at once.
 */
import { expect, test } from 'vitest';
import type { SendStatus } from '../inbox/kept-copies.ts';
import type { ThreadMessage } from '../inbox/threads.ts';
import type { WrittenMessage } from '../write/written-message.ts';
import { threadLines } from './thread-model.ts';

const [ANN, BEN] = ['a'.repeat(64), 'b'.repeat(64)];
/**
 * Local noon, since days are told apart in local time. Messages from minutes ago stay on the same
 * day, and 86,400 seconds earlier is the day before.
 */
const NOON = new Date(2026, 2, 10, 12).getTime();

/**
 * The text doubles as the id, so a message from said and one from wrote with the same text are the
 * same message.
 */
const said = (author: string, text: string, secondsAgo: number, sendStatus?: SendStatus): ThreadMessage => ({
  id: text,
  author,
  text,
  sentAt: NOON / 1000 - secondsAgo,
  members: [ANN, BEN],
  peer: BEN,
  ...(sendStatus && { sendStatus }),
});

const wrote = (text: string, phase: WrittenMessage['phase'], more: Partial<WrittenMessage> = {}): WrittenMessage => ({
  id: text,
  text,
  sentAt: NOON / 1000,
  phase,
  status: '',
  isUnreachable: false,
  relays: null,
  unconfirmed: [],
  ...more,
});

/** Each line as one text: the day, or the words with what became of them. */
const linesOf = (messages: readonly ThreadMessage[], written: readonly WrittenMessage[] = []) =>
  threadLines({ peer: BEN, messages }, written, NOON).map((line) => {
    if (line.is === 'day') return `— ${line.text}`;
    const { text, continues, delivery } = line.row;
    const below = delivery ? ` [${[delivery.text, ...delivery.actions].join(', ')}]` : '';
    // Two leading spaces mark a message that continues the one above it.
    return `${continues ? '  ' : ''}${text}${below}`;
  });

test('stands under its day, beside what belongs to it, and each message once', () => {
  const messages = [
    said(BEN, 'Good morning', 86_400),
    said(BEN, 'Are you there?', 86_340),
    said(BEN, 'Hello?', 600),
    said(ANN, 'I am', 60),
  ];
  const written = [wrote('I am', 'syncing'), wrote('Now', 'preparing')];
  expect(linesOf(messages, written)).toEqual([
    '— Yesterday',
    'Good morning',
    '  Are you there?',
    '— Today',
    'Hello?',
    'I am [Sent to their inbox relay · Syncing your copy…]',
    '  Now [Sending…]',
  ]);
});

test('says of earlier messages only what went wrong, also when they cannot be sent again any more', () => {
  const messages = [said(ANN, 'One', 3, 'sent'), said(ANN, 'Two', 2, 'unconfirmed'), said(ANN, 'Three', 1, 'sent')];
  // The first line is the day, which does not matter here.
  const lines = (written: readonly WrittenMessage[]) => linesOf(messages, written).slice(1);
  expect(lines([])).toEqual([
    'One',
    '  Two [Not confirmed by their inbox relay]',
    '  Three [Sent to their inbox relay]',
  ]);
  // The outcome of "Two" is the same as before, but now its written message is at hand, and so
  // retry is offered.
  expect(lines([wrote('One', 'sent'), wrote('Two', 'unconfirmed')])).toEqual([
    'One',
    '  Two [Not confirmed by their inbox relay, retry]',
    '  Three [Sent to their inbox relay]',
  ]);
  // The status ends with its own full stop, which is why a comma follows it in the expected text.
  const unsent = wrote('Four', 'not-sent', { status: 'Choose another recipient.', isUnreachable: true });
  expect(lines([unsent]).at(-1)).toBe('  Four [Not sent. Choose another recipient., retry, edit, invite]');
});
