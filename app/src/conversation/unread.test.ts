/*
 * Tests which messages count as unread, measured against a read mark: a second, and the ids that
 * were read within it. `say` builds messages around that mark, and `unread` sends them through the
 * list and gives back the ids found, in order. The last test asks the search instead, which stops
 * at the first unread message.
 */
import { expect, test } from 'vitest';
import type { ChatMessage } from '../../../lib/chat/message.ts';
import { lateMessage } from '../records/late-messages.ts';
import { createUnreadList, createUnreadSearch } from './unread.ts';

/**
 * The read mark. The tests give other times as distances from it.
 */
const T = 1_767_225_600;
const [me, ben, agent] = ['a', 'b', 'c'].map((digit) => digit.repeat(64)) as [string, string, string];
const say = (id: string, sentAt: number, more: Partial<ChatMessage> = {}) =>
  ({ id, sentAt, participant: ben, device: ben, text: id, ...more }) as ChatMessage;
const here = [{ participant: agent, name: 'Scribe', agent: true }];
/**
 * Without `members` the list gets no policy at all. With them it gets an open room of just those
 * members.
 */
function unread(messages: readonly ChatMessage[], readIds: readonly string[], members?: readonly string[]) {
  const list = createUnreadList({ participant: me, name: 'Ann' }, members && { tier: 'open', members });
  return list(messages, here, { readAt: T, readIds }).map(({ entry }) => entry.original.id);
}

test('what others said after the read mark is unread, and of programs only what they say to the reader', () => {
  const messages = [
    say('before', T - 1),
    say('seen', T),
    say('same second', T),
    say('after', T + 1),
    say('taken back', T + 1),
    say('take back', T + 2, { retracts: 'taken back' }),
    say('own', T + 1, { participant: me }),
  ];
  const notes = (text: string) => [...messages, say('notes', T + 2, { participant: agent, text })];
  // 'before' lies under the mark, 'seen' is among the read ids, 'taken back' was retracted and
  // 'own' is the reader's. The agent's note names nobody, so it is left out.
  expect(unread(notes('Noted'), ['seen'])).toEqual(['same second', 'after']);
  expect(unread(notes('Noted, Ann'), ['seen'])).toEqual(['same second', 'after', 'notes']);
  // The same note counts without the name once the room holds just the agent and the reader.
  expect(unread(notes('Noted'), ['seen'], [agent, me])).toEqual(['same second', 'after', 'notes']);
  // a mark without ids covers its whole second
  expect(unread(messages, [])).toEqual(['after']);
});

test('a member’s own words as a guest are never unread, and an agent’s answer to those words is for them', () => {
  const guest = 'd'.repeat(64);
  const list = createUnreadList({ participant: me, guest, name: 'Ann' }, undefined);
  const reply = { messageId: 'own', participant: guest };
  const messages = [
    say('own', T + 1, { participant: guest }),
    say('answer', T + 2, { participant: agent, reply }),
    say('notes', T + 3, { participant: agent }),
  ];
  const found = list(messages, here, { readAt: T, readIds: [] });
  // 'notes' comes from the same agent but answers nobody. 'answer' is for the reader by its reply
  // to the guest key, though it doesn't name them.
  expect(found.map(({ entry, isForReader }) => [entry.original.id, isForReader()])).toEqual([['answer', true]]);
});

test('a correction of what was read makes nothing unread', () => {
  // It was sent after the mark, but its original isn't among the messages, so it is turned down
  // before its time is looked at.
  const correction = say('correction', T + 5, { replaces: 'read long ago' });
  expect(unread([correction], ['seen'])).toEqual([]);
});

test('what is new begins with a message that came late', () => {
  const [late, read, fresh] = [say('late', T - 9), say('read', T), say('fresh', T + 1)];
  const first = createUnreadSearch({ participant: me, name: 'Ann' }, undefined);
  const found = (isRead: boolean) =>
    first([late, read, fresh], here, { readAt: T, readIds: [], late: [{ ...lateMessage(late), isRead }] })?.original.id;
  // 'late' lies nine seconds before the mark and counts by its late record alone. Once that is
  // read, the search passes over it and 'read' to 'fresh'.
  expect([found(false), found(true)]).toEqual(['late', 'fresh']);
});
