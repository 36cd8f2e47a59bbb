import { expect, test } from 'vitest';
import { buildConversation } from './conversation-view.ts';
import type { ChatMessage } from './message.ts';

const credential = { id: '', pubkey: '', created_at: 0, kind: 0, tags: [], content: '', sig: '' };
let second = 0;
/** Each message is sent a second after the one before. */
const say = (participant: string, id: string, fields: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  participant,
  device: 'd',
  credential,
  text: id,
  sentAt: ++second,
  ...fields,
});
const ref = (participant: string, messageId: string) => ({ participant, messageId });

test('corrections change the original, also corrections of corrections, but never another person’s message', () => {
  const attachments = [{ url: 'https://files.example/a', sha256: '', key: '' }];
  const { stream } = buildConversation([
    say('ann', 'first', { attachments }),
    say('bob', 'first'),
    say('ann', 'edit 1', { replaces: 'first' }),
    say('ann', 'edit 2', { replaces: 'edit 1' }),
    say('bob', 'edit 3', { replaces: 'lost' }),
    say('bob', 'gone', { retracts: 'first' }),
  ]);
  expect(stream.map(({ shown, edited, retracted }) => [shown.participant, shown.text, edited, retracted])).toEqual([
    ['ann', 'edit 2', true, false],
    ['bob', 'first', false, true],
    ['bob', 'edit 3', true, false],
  ]);
  expect(stream[0]?.shown.attachments).toBeUndefined();
  expect(stream[0]?.original.attachments).toBe(attachments);
});

test('replies stand with the message that began their thread, and those without it stay visible', () => {
  const chain = Array.from({ length: 10 }, (_, depth) =>
    say('ann', `${depth}`, depth ? { reply: ref('ann', `${depth - 1}`) } : {}),
  );
  const { stream, byKey } = buildConversation([
    ...chain,
    say('bob', 'circle a', { reply: ref('bob', 'circle b') }),
    say('bob', 'circle b', { reply: ref('bob', 'circle a') }),
    say('bob', 'invited', { invite: { to: '', room: '', link: '' } }),
  ]);
  expect(stream.map(({ shown, orphan }) => [shown.text, orphan])).toEqual([
    ['0', false],
    ['9', true],
    ['circle a', true],
    ['circle b', true],
  ]);
  expect(stream[0]?.replies.map(({ shown }) => shown.text)).toEqual(['1', '2', '3', '4', '5', '6', '7', '8']);
  expect(byKey.get('ann:8')?.thread).toEqual(ref('ann', '0'));
});

test('messages of the same moment have the same order for every reader', () => {
  const at = { sentAt: 100, sentAtMs: 100_000 };
  const texts = (messages: readonly ChatMessage[]) => buildConversation(messages).stream.map(({ shown }) => shown.text);
  const messages = [say('bob', 'b', at), say('ann', 'a', at), say('ann', 'c', { sentAt: 100, sentAtMs: 100_001 })];
  expect(texts(messages)).toEqual(['a', 'b', 'c']);
  expect(texts(messages.toReversed())).toEqual(['a', 'b', 'c']);
});
