import { expect, test } from 'vitest';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import { createUnreadList } from '../../conversation/unread.ts';
import { workspaceMentions } from './mentions.ts';

test('an answer to what a member has said as a guest counts as an answer to them', () => {
  const [me, guest, ben] = ['a', 'd', 'b'].map((digit) => digit.repeat(64)) as [string, string, string];
  const answer = { id: 'answer', sentAt: 2, participant: ben, device: ben, text: 'Yes' };
  const list = createUnreadList({ participant: me, guest, name: 'Ann' }, undefined);
  const reply = { messageId: 'question', participant: guest };
  const unread = list([{ ...answer, reply } as unknown as ChatMessage], [], { readAt: 1, readIds: [] });
  expect(workspaceMentions(unread)).toMatchObject([{ text: 'Yes', reason: 'Reply to you' }]);
});
