import { expect, test } from 'vitest';
import { buildConversation } from '../../../../lib/chat/conversation-view.ts';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { moveStretch, NEWEST } from './drawn-stretch.ts';
import { createLogContent } from './log-content.ts';
import { ANN, createSpokenConversation, MAX, said } from './log-fixture.ts';

const [JOE, BOT] = ['4d', 'b0'].map((pair) => pair.repeat(32)) as [string, string];
const COUNT = 1500;
/** What is said about a message comes so much later that the two are never drawn together. */
const LATER = 700;

const clock = createFakeClock();
const start = nowSeconds(clock) - COUNT;

/** Max has written last long before the end, and his words are answered, corrected and liked later on. */
function longConversation(): readonly ChatMessage[] {
  const messages: ChatMessage[] = [];
  for (let index = 0; index < COUNT; index++) {
    const isByMax = index % 2 === 0 && index < COUNT - LATER;
    const about = messages[index - LATER];
    const more: readonly Partial<ChatMessage>[] = [
      about ? { reply: { messageId: about.id, participant: about.participant } } : {},
      about?.participant === ANN ? { replaces: about.id } : {},
      about ? { reaction: { messageId: about.id, participant: about.participant, ...LIKED } } : {},
      {},
    ];
    const writer = isByMax ? MAX : index % 9 === 0 ? BOT : ANN;
    messages.push(said(writer, isByMax ? `Bot, ${index}` : `${index}`, start + index, more[index % more.length]));
  }
  return messages;
}
const LIKED = { emoji: '👍', active: true, revision: 1, receipt: 'received' } as const;

function createContent(messages: readonly ChatMessage[]) {
  const { conversation, delivery, notes } = createSpokenConversation();
  const bot = { participant: BOT, name: 'Bot', agent: true, requestReceipts: true };
  const [first] = messages;
  const content = createLogContent(
    {
      conversation: { ...conversation, people: () => [...conversation.people(), bot] },
      // he has never said a word, and was here only for the first message
      delivery: {
        ...delivery,
        delivered: (id) => (id === first?.id ? [{ participant: JOE, agent: false, at: start }] : []),
      },
      notes,
    },
    clock,
  );
  return { content, reader: content.readerOf(messages) };
}

const messages = longConversation();

test.each([NEWEST, start, start + LATER])('what is drawn around %i says the same as the whole would', (middle) => {
  const stretch = moveStretch(messages, middle, middle);
  const { content, reader } = createContent(messages);
  const drawn = content.of(messages, stretch, reader);

  const copy = structuredClone(messages);
  const all = { entries: [...buildConversation(copy).byKey.values()], before: undefined, after: undefined, middle };
  const whole = createContent(copy);
  const { rows, delivery, hints } = whole.content.of(copy, all, whole.reader);
  const from = rows.findIndex(({ key }) => key === drawn.rows[0]?.key);
  const keys = drawn.rows.map(({ key }) => key);
  const among = <Value>(marks: ReadonlyMap<string, Value>) => keys.map((key) => marks.get(key));
  expect(drawn.rows.length).toBeGreaterThanOrEqual(300);
  expect(drawn.rows).toEqual(rows.slice(from, from + keys.length));
  expect(among(drawn.delivery)).toEqual(among(delivery));
  expect(among(drawn.hints)).toEqual(among(hints));
});

test('one more message makes one more row, and the others stay the same', () => {
  const { content, reader } = createContent(messages);
  const rowsAtEnd = (list: readonly ChatMessage[]) =>
    content.of(list, moveStretch(list, NEWEST, NEWEST), content.readerOf(list)).rows;
  const before = new Set(rowsAtEnd(messages));
  const after = rowsAtEnd([...messages, said(ANN, 'One more', start + COUNT)]);
  expect(after.filter((row) => !before.has(row)).map(({ text }) => text)).toEqual(['One more']);
  expect(content.readerOf(messages)).toBe(reader);
});
