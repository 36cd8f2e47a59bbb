/*
 * Checks the two helpers behind a chat that stands beside a call: how wide it is, with the
 * fraction kept in a store, and what counts as unread. Both run without a page, on plain numbers,
 * a memory store and made-up messages.
 */
import { expect, test } from 'vitest';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { createDeviceStore } from '../../records/stores.ts';
import { badgeText, chatToggleName, createCallChatUnread } from './chat-unread.ts';
import { chatFraction, chatWidth, keptChatFraction } from './chat-width.ts';

test('the chat leaves room for the call, and the call for the chat', () => {
  const cases = [
    [1000, 16, null],
    [1000, 16, 0.5],
    [1000, 16, 0.9],
    [600, 16, 0.5],
    [500, 16, 0.1],
    [1000, 24, null],
  ] as const;
  // At 1000 pixels and text of 16 the limits are 360 and 744. At 600 they cross, 360 against 344,
  // and the least width of the chat wins.
  expect(cases.map(([width, text, fraction]) => chatWidth({ width, text }, fraction))).toEqual([
    360, 500, 744, 360, 360, 540,
  ]);
  const room = { width: 1000, text: 16 };
  expect([chatFraction(room, 500), chatFraction(room, 2000)]).toEqual([0.5, 0.744]);
});

test('a width that makes no sense was never chosen', () => {
  const store = createDeviceStore(createMemoryStore());
  const kept = keptChatFraction(store);
  // Both ends are left out, and 'abc' becomes NaN, which fails either comparison.
  const read = ['0', '1', 'abc', '-1', '0.5'].map((text) => {
    store.set('quendle.call-chat-divider', text);
    return kept.read();
  });
  expect(read).toEqual([null, null, null, null, 0.5]);
  kept.keep(null);
  expect(store.keys()).toEqual([]);
});

const said = (id: string, participant: string, sentAt: number) =>
  ({ id, participant, sentAt, text: id, name: participant }) as ChatMessage;

test('what others write meanwhile is counted, people and agents apart', () => {
  const unread = createCallChatUnread('me');
  const before = [said('1', 'ann', 10), said('2', 'ann', 20)];
  unread.read(before);
  // Message 3 has the same time as the last one read, so only its key shows that it is new.
  // Message 4 is one's own and does not count.
  const now = [...before, said('3', 'ben', 20), said('4', 'me', 21), said('5', 'robot', 22), said('6', 'ann', 23)];
  const count = () => unread.count(now, (participant) => participant === 'robot');
  expect(count()).toEqual({ people: 2, agents: 1 });
  unread.read(now);
  expect(count()).toEqual({ people: 0, agents: 0 });
  expect([badgeText(30), badgeText(120)]).toEqual(['30', '99+']);
  expect(chatToggleName(true, { people: 30, agents: 120 })).toBe('Chat, 150 unread, 120 from agents');
  expect(chatToggleName(false, { people: 0, agents: 0 })).toBe('Open chat');
});
