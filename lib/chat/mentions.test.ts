import { describe, expect, test } from 'vitest';
import { attentionKind, type Conversation } from './attention.ts';
import { begunMention, mentionChoices } from './mention-choices.ts';
import { calledIn, mentionsMe, mentionsOf, type NamedMember, splitMentions } from './mentions.ts';
import type { ChatMessage } from './message.ts';

const [ann, annLee, bot, me] = ['a1', 'a2', 'b0', 'ce'].map((byte) => byte.repeat(32)) as [
  string,
  string,
  string,
  string,
];
const members: readonly NamedMember[] = [
  { participant: ann, name: 'Ann' },
  { participant: annLee, name: 'Ann Lee' },
  { participant: bot, name: 'C++ (bot)', agent: true },
  { participant: me, name: 'Zoë' },
  { participant: 'd4'.repeat(32), name: 'everyone' },
  { participant: 'e5'.repeat(32), name: null },
];

test.each<[string, readonly string[]]>([
  ['Ann, are you there?', [ann]],
  ['hello @ann lee!', [annLee]],
  ['ANN and Ann Lee', [ann, annLee]],
  ['Annabel, Hann and Ann_', []],
  ['Ask c++ (bot) or @zoë', [bot, me]],
  ['@all: lunch', ['everyone', bot]],
  ['Dear everyone, write to me@all.example, @all.example or @everyone@example.org', []],
])('"%s" mentions the members that it names', (text, named) => {
  expect([...mentionsOf({ text }, members)].sort()).toEqual([...named].sort());
});

test('the member whom the sender picked counts more than the text', () => {
  expect(mentionsOf({ text: 'Ann', mentions: [bot] }, members)).toEqual([bot]);
  expect(mentionsMe({ text: 'Zoë', mentions: [bot] }, me, members)).toBe(false);
  expect(mentionsMe({ text: '@Everyone!' }, me, members)).toBe(true);
});

test('of two people with one name, the picked one is mentioned', () => {
  const other = 'f6'.repeat(32);
  const two = [...members, { participant: other, name: 'ann' }];
  expect(calledIn('Ann?', two, new Map())).toEqual([ann, other]);
  expect(calledIn('Ann?', two, new Map([['ann', other]]))).toEqual([other]);
  // a member who has left can no longer be picked
  expect(calledIn('Ann?', members, new Map([['ann', other]]))).toEqual([ann]);
  for (const name of ['ann', 'Аnn']) {
    const alike = [...members, { participant: other, name }];
    expect(mentionChoices('', alike).filter(({ isShared }) => isShared)).toHaveLength(2);
  }
});

test.each<[string, readonly string[] | null]>([
  ['Hello @', ['Ann', 'Ann Lee', 'C++ (bot)', 'Zoë', 'all']],
  ['Hello @l', ['Ann Lee', 'all']],
  ['@ann', ['Ann', 'Ann Lee']],
  ['(@EVERY', ['everyone']],
  ['me@ann', null],
  ['@ann\n', null],
  ['tea @ ', null],
  ['ann', null],
])('after "%s" the list offers %j', (text, names) => {
  const begun = begunMention(text);
  expect(begun && mentionChoices(begun.query, members).map(({ name }) => name)).toEqual(names);
});

test('a text is cut at the names in it, and no part is lost', () => {
  const runs = splitMentions('@all and @Zoë: Ann Lee is here', ['Ann', 'Ann Lee', 'Zoë'], ['Zoë']);
  expect(runs.filter(({ mention }) => mention).map(({ text, me: isMe }) => [text, isMe])).toEqual([
    ['@all', true],
    ['@Zoë', true],
    ['Ann Lee', false],
  ]);
  expect(runs.map(({ text }) => text).join('')).toBe('@all and @Zoë: Ann Lee is here');
});

describe('decides whether a message needs the reader’s attention', () => {
  const credential = { id: '', pubkey: '', created_at: 0, kind: 0, tags: [], content: '', sig: '' };
  const say = (participant: string, text: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
    id: text,
    participant,
    device: 'd',
    credential,
    text,
    sentAt: 1,
    ...more,
  });

  test.each<[string, ChatMessage, Conversation, string | null]>([
    ['a person', say(ann, 'hello'), {}, 'person'],
    ['nobody, when they wrote it', say(me, 'hello'), {}, null],
    ['no agent that talks to itself', say(bot, 'working'), {}, null],
    ['no agent that calls everyone', say(bot, '@all'), {}, null],
    ['an agent that names them', say(bot, '@Zoë, done'), {}, 'agent'],
    ['an agent that answers them', say(bot, 'done', { reply: { messageId: 'a', participant: me } }), {}, 'agent'],
    ['an agent in a private chat', say(bot, 'done'), { direct: true }, 'agent'],
    ['an agent that writes the minutes', say(bot, 'done'), { minutes: true }, 'agent'],
  ])('%s', (_, message, conversation, kind) => {
    expect(attentionKind(message, me, members, conversation)).toBe(kind);
  });
});
