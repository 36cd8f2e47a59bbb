/*
 * Checks the pure functions behind the list of conversations: which names exist and which get a
 * tab, where the next unread one is, and what a new channel may be called. Rows are built by
 * `row`, quiet and open unless a test says otherwise.
 */
import { expect, test } from 'vitest';
import { shortCount } from '../../../../lib/ui/short-count.ts';
import {
  type ConversationRow,
  channelName,
  conversationNames,
  draftText,
  nextUnread,
  tabsAmong,
} from './conversation-list.ts';

const row = (name: string, changes: Partial<ConversationRow> = {}): ConversationRow => ({
  name,
  isClosed: false,
  hasMessages: false,
  hasDraft: false,
  unread: { people: 0, agents: 0 },
  ...changes,
});

test('a conversation has a tab while it has messages, a draft or an agent that reads it', () => {
  // "control" is reserved and drops out, and "design" comes from both sources but stands once, at
  // its first place.
  const names = conversationNames({ channels: ['design', 'control'], hasAgents: true, others: ['music', 'design'] });
  expect(names).toEqual(['Chat', 'agents', 'transcript', 'minutes', 'design', 'music']);
  const tabs = (rows: readonly ConversationRow[], current = 'Chat', hasAgents = false) =>
    tabsAmong(rows, current, hasAgents).map(({ name }) => name);
  const rows = names.map((name) => row(name));
  expect(tabs(rows)).toEqual(['Chat', 'design', 'music']);
  // Empty agent channels are hidden, with two exceptions seen here: "minutes" is the current one,
  // and "agents" shows while agents are present. "transcript" is neither.
  expect(tabs(rows, 'minutes', true)).toEqual(['Chat', 'agents', 'minutes', 'design', 'music']);
  expect(
    tabs([row('Chat'), row('transcript', { hasMessages: true }), row('minutes', { hasDraft: true })]),
  ).toHaveLength(3);
  expect([row('a'), row('a', { hasDraft: true }), row('a', { hasDraft: true, isClosed: true })].map(draftText)).toEqual(
    [null, 'Draft', 'Closed · Draft'],
  );
});

test('what is unread next stands after the current one, or at the beginning', () => {
  const unread = { unread: { people: 0, agents: 150 } };
  // The search wraps round, so "music" at the end leads to "Chat". The current row is left out,
  // hence null when it alone has something unread.
  const rows = [row('Chat', unread), row('design', unread), row('music')];
  const next = (current: string) => nextUnread(rows, current)?.name;
  expect(['Chat', 'design', 'music'].map(next)).toEqual(['design', 'Chat', 'Chat']);
  expect(nextUnread([row('Chat', unread), row('music')], 'Chat')).toBeNull();
  expect([99, 100, 150].map(shortCount)).toEqual(['99', '99+', '99+']);
});

test('a new conversation takes no name that the room itself uses', () => {
  // 64 characters is the longest name allowed; 65 fails below.
  expect([' Design ', '2027', 'a'.repeat(64)].map(channelName)).toEqual(['design', '2027', 'a'.repeat(64)]);
  for (const typed of ['', '-design', 'moving day', 'müsli', 'a'.repeat(65)]) {
    expect(() => channelName(typed), typed).toThrow('A channel name is lower case letters');
  }
  // Reserved names are compared after lower-casing, so capitals do not get round them and the
  // message quotes the lower-case form.
  for (const typed of ['Minutes', 'BOARD', 'control', 'obrin-checks-v1']) {
    expect(() => channelName(typed)).toThrow(`"${typed.toLowerCase()}" is used by the room itself.`);
  }
});
