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

const DAY = 86_400;

/** A year of pages with one message each, of which this device has kept the newest ones. */
const yearOf = (texts: readonly string[], kept: number) =>
  texts.map((text, index) => {
    const since = (400 - index) * DAY;
    const next = index + 1 < texts.length ? index + 1 : null;
    return { messages: [said(ANN, text, since)], since, isKept: index < kept, mayLackSome: false, next };
  });

test('one search goes through all that this device keeps, and then asks relays until something is found', async () => {
  const room = createSpokenConversation([said(ANN, 'new tea', 401 * DAY)]);
  const weeks = Array.from({ length: 30 }, () => 'nothing');
  room.keepPast(yearOf(['old tea', ...weeks, 'NEEDLE', ...weeks, 'a second needle', 'tea, too'], 20));
  const states = new Set<string>();
  const search = searchConversation(room.searched, () => states.add(search.picture.state));
  search.ask('needle');
  await settle();
  expect([states.has('loading'), textsOf(search.picture.hits)]).toEqual([true, ['NEEDLE']]);
  expect(search.picture).toMatchObject({ state: 'paused', since: (400 - 31) * DAY });
  search.goOn();
  await settle();
  expect([textsOf(search.picture.hits), search.picture.state]).toEqual([['NEEDLE', 'a second needle'], 'paused']);
  search.goOn();
  await settle();
  expect([search.picture.hits.length, search.picture.state]).toEqual([2, 'done']);
  // none of this came into the log
  expect(room.searched.messages()).toHaveLength(1);

  search.ask('tea');
  await settle();
  expect(textsOf(search.picture.hits)).toEqual(['new tea', 'old tea']);
  room.arrive(said(MAX, 'more tea', 402 * DAY));
  expect(textsOf(search.picture.hits)).toEqual(['more tea', 'new tea', 'old tea']);
  search.ask('');
  expect(search.picture).toMatchObject({ hits: [], state: 'idle' });
});

test('old messages are found by what they say now, also when their correction stands on another page', async () => {
  const [tea, gone] = [said(ANN, 'Who brings the tea?', 300 * DAY), said(ANN, 'coffee, retracted', 300 * DAY)];
  const room = createSpokenConversation([said(ANN, 'x', 401 * DAY, { retracts: gone.id })]);
  const corrected = said(ANN, 'Who brings the coffee?', 350 * DAY, { replaces: tea.id });
  room.keepPast([
    { messages: [corrected], since: 350 * DAY, isKept: true, mayLackSome: false, next: 1 },
    { messages: [tea, gone], since: 300 * DAY, isKept: true, mayLackSome: false, next: null },
  ]);
  const search = searchConversation(room.searched, () => {});
  const found = async (query: string) => {
    search.ask(query);
    await settle();
    return search.picture.hits.map(({ message }) => message.id);
  };
  expect([await found('coffee'), await found('tea')]).toEqual([[tea.id], []]);
});

test('a person stops a search, changes it and tries it again', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const room = createSpokenConversation();
  const pages = yearOf(['one', 'two', 'three'], 0);
  room.keepPast(pages);
  const search = searchConversation(room.searched, () => {});
  search.ask('three');
  search.stop();
  await settle();
  expect(search.picture).toMatchObject({ state: 'paused', since: null });
  search.goOn();
  search.ask('two');
  await settle();
  expect([textsOf(search.picture.hits), search.picture.state]).toEqual([['two'], 'paused']);
  room.keepPast(pages.slice(0, 2));
  search.goOn();
  await settle();
  expect(search.picture.state).toBe('failed');
  room.keepPast(pages);
  search.goOn();
  await settle();
  expect(search.picture.state).toBe('done');

  // a new question begins with nothing found, also while the one before still reads
  room.keepPast(yearOf(['one', 'two', 'two', 'three'], 0));
  search.ask('one');
  await settle();
  search.goOn();
  search.ask('two');
  await settle();
  expect([textsOf(search.picture.hits), search.picture.state]).toEqual([['two'], 'paused']);
  warn.mockRestore();
});

test('a search does not say that nothing is there while a relay is away that may have it', async () => {
  const room = createSpokenConversation();
  const pages = yearOf(['one', 'two', 'three'], 0);
  const without = pages.map((page, index) => ({ ...page, mayLackSome: index > 0 }));
  room.keepPast(without);
  const search = searchConversation(room.searched, () => {});
  search.ask('needle');
  await settle();
  expect(search.picture).toMatchObject({ hits: [], state: 'partial', since: 400 * DAY });

  // the relay that comes back has it between what the others gave
  room.keepPast(yearOf(['one', 'needle', 'three'], 0));
  search.goOn();
  await settle();
  expect([textsOf(search.picture.hits), search.picture.state]).toEqual([['needle'], 'paused']);
  search.goOn();
  await settle();
  expect(search.picture.state).toBe('done');
});
