import { expect, test, vi } from 'vitest';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import { ANN, createSpokenConversation, MAX, said } from '../log/log-fixture.ts';
import { findMessages, searchConversation } from './conversation-search.ts';

const settle = () => new Promise((resolve) => setTimeout(resolve));
const textsOf = (hits: ReturnType<typeof findMessages>) => hits.map(({ message }) => message.text);
const marked = (messages: readonly ChatMessage[], query: string) =>
  findMessages(messages, query).map(({ excerpt }) =>
    excerpt.map(({ text, isFound }) => (isFound ? `[${text}]` : text)).join(''),
  );

test('finds every word in any case, in what messages say now and in the names of their files', () => {
  const plans = { name: 'Garden plan.pdf', url: 'https://files.example/1', sha256: ANN, key: MAX };
  const tea = said(ANN, 'Who brings the TEA?', 1);
  const gone = said(ANN, 'tea, retracted', 3);
  const messages = [
    tea,
    said(MAX, 'Café at the garden', 2),
    gone,
    said(ANN, 'x', 4, { retracts: gone.id }),
    said(ANN, 'here it is', 5, { attachments: [plans] }),
    said(ANN, 'Who brings the coffee?', 6, { replaces: tea.id }),
  ];
  expect(marked(messages, 'tea')).toEqual([]);
  expect(marked(messages, 'COFFEE who')).toEqual(['[Who] brings the [coffee]?']);
  expect(marked(messages, 'cafe\u0301')).toEqual(['[Café] at the garden']);
  expect(marked(messages, 'garden')).toEqual(['here it is · [Garden] plan.pdf', 'Café at the [garden]']);
  expect(marked(messages, ' ')).toEqual([]);
  expect(marked([said(ANN, 'is it 3.50 (or [more])?', 1), said(ANN, '3450', 2)], '3.50 (or')).toHaveLength(1);
});

test('a long message shows the words around what was found', () => {
  const long = `${'before '.repeat(60)}needle${' after'.repeat(60)}`;
  const [excerpt = ''] = marked([said(ANN, long, 1)], 'needle');
  expect(excerpt).toMatch(/^…(before ){4,6}\[needle\]( after)+.*…$/);
  expect(marked([said(ANN, `${'字'.repeat(300)}針`, 1)], '針')).toEqual(['…[針]']);
});

test('goes on to what relays still keep, until there is enough or nothing more', async () => {
  const room = createSpokenConversation([said(ANN, 'new tea', 200)]);
  room.keepOlder([said(ANN, 'old tea', 100)]);
  const states: string[] = [];
  const search = searchConversation(room.conversation.log, () => states.push(search.picture.state));
  search.ask('tea');
  await settle();
  expect(textsOf(search.picture.hits)).toEqual(['new tea', 'old tea']);
  expect([states.includes('loading'), search.picture.state]).toEqual([true, 'done']);

  room.arrive(said(MAX, 'more tea', 300));
  expect(textsOf(search.picture.hits)).toEqual(['more tea', 'new tea', 'old tea']);
  search.ask('');
  expect(search.picture).toMatchObject({ hits: [], state: 'idle' });
});

test('pauses on a long way back, and goes on when the person asks', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  let pages = 0;
  const chat = {
    ...createSpokenConversation().conversation.log,
    hasOlder: true,
    async loadOlder() {
      if (pages === 15) throw new Error('pool is closed');
      return ++pages;
    },
  };
  const search = searchConversation(chat, () => {});
  search.ask('needle');
  await settle();
  expect([pages, search.picture.state]).toEqual([10, 'paused']);
  search.goOn();
  await settle();
  expect([pages, search.picture.state]).toEqual([15, 'failed']);
  warn.mockRestore();
});
