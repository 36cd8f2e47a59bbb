/*
 * Runs receiptHints over small hand-built conversations and compares the texts it gives the
 * writer, Max, about the agent Bot. Messages made with `said` go through buildConversation in
 * hintsAt, which also sets the reader's clock to a chosen age after sending. The table covers an
 * agent that is present, and the last test one that has left.
 */
import { expect, test } from 'vitest';
import { buildConversation } from '../../../../lib/chat/conversation-view.ts';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import { MAX, said } from '../log/log-fixture.ts';
import { receiptHints } from './receipt-hints.ts';

const BOT = 'b0'.repeat(32);
/**
 * In seconds, like `sentAt`. The ages in the table are added to it before hintsAt converts to
 * milliseconds.
 */
const SENT = 1_767_225_600;

const order = said(MAX, 'Bot, water the plants', SENT);
/**
 * Bot stands in `mentions` here, while `order` names it in the text alone. The difference counts
 * once Bot is not present.
 */
const picked = said(MAX, 'Please water them', SENT, { mentions: [BOT] });
const about = { messageId: order.id, participant: MAX };
const thumbsUp = { ...about, emoji: '👍', active: true, revision: 1 };
/**
 * The `receipt` field makes this a confirmation. `liked` is the same thumbs-up without it and must
 * leave Bot waited for.
 */
const received = said(BOT, 'Reacted', SENT + 1, { reaction: { ...thumbsUp, receipt: 'received' } });
/**
 * The higher revision with `active: false` replaces the confirmation, so the hint falls back to
 * waiting.
 */
const takenBack = said(BOT, 'Reacted', SENT + 2, { reaction: { ...thumbsUp, active: false, revision: 2 } });
const liked = said(BOT, 'Reacted', SENT + 1, { reaction: thumbsUp });
const reply = said(BOT, 'Done', SENT + 2, { reply: about });

type Case = readonly [string, readonly ChatMessage[], number, string | undefined];

/**
 * Each row holds a name, the messages, the age in seconds and the expected hint. The ages sit on
 * both sides of the limits: 29 still waits for a receipt and 30 does not, 119 still expects a
 * reply and 120 does not.
 */
const HERE: readonly Case[] = [
  ['just sent', [order], 29, 'Waiting for Bot to receive this…'],
  ['not received', [order], 30, 'No receipt from Bot yet. Check their connection or retry.'],
  ['only liked', [order, liked], 29, 'Waiting for Bot to receive this…'],
  ['received', [order, received], 119, 'Bot received this. A reply may still be pending.'],
  [
    'received long ago',
    [order, received],
    120,
    'Bot received this. Check the conversation for a reply before retrying.',
  ],
  ['confirmation taken back', [order, received, takenBack], 29, 'Waiting for Bot to receive this…'],
  ['answered', [order, received, reply], 119, undefined],
  ['retracted', [order, said(MAX, 'Retracted', SENT + 1, { retracts: order.id })], 29, undefined],
  ['for others', [said(MAX, 'Robots are fun', SENT)], 29, undefined],
];

function hintsAt(messages: readonly ChatMessage[], age: number, present: readonly string[]) {
  const people = [
    { participant: MAX, name: 'Max' },
    { participant: BOT, name: 'Bot', agent: true },
  ];
  // Without `requestReceipts` an agent that has confirmed nothing would get no hint, and the
  // waiting rows would come out empty.
  const agents = [{ participant: BOT, requestReceipts: true }];
  const reader = { participant: MAX, agents, people, label: () => 'Bot', nowMs: (SENT + age) * 1000 };
  const conversation = buildConversation(messages);
  // Returns the hints of the whole conversation, so a hint on a wrong message also fails the
  // comparison.
  return [
    ...receiptHints([...conversation.byKey.values()], conversation, { ...reader, present: new Set(present) }).values(),
  ];
}

test.each(HERE)('what a message to an agent says to its writer: %s', (_, messages, age, hint) => {
  expect(hintsAt(messages, age, [BOT])).toEqual(hint ? [hint] : []);
});

test('an agent that has left is waited for only where it was picked', () => {
  // Age 0 is enough, since the hint for an absent agent does not depend on time.
  expect(hintsAt([order], 0, [])).toEqual([]);
  expect(hintsAt([picked], 0, [])).toEqual(['Bot is not currently connected. Retry when they return.']);
});
