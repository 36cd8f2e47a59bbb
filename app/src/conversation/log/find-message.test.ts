import { expect, test, vi } from 'vitest';
import { refOf } from '../../../../lib/chat/message.ts';
import { findMessage } from './find-message.ts';
import { ANN, createSpokenConversation, said } from './log-fixture.ts';

test('a message is found that comes with the first answer, or lies further back, and no older ones are asked for', async () => {
  const [older, wanted, newest] = [said(ANN, 'Older', 1), said(ANN, 'Wanted', 5), said(ANN, 'Newest', 9)];
  const where = { ...refOf(wanted), sentAt: wanted.sentAt };

  const coming = createSpokenConversation([]);
  const enoughToShow = Promise.resolve().then(() => coming.arrive(wanted, newest));
  const { log } = coming.conversation;
  const late = { messages: log.messages, loadOlder: log.loadOlder, hasOlder: false, enoughToShow };
  expect(await findMessage(late, where)).toBe(true);

  const longer = createSpokenConversation([newest]);
  longer.keepOlder([older, wanted]);
  expect(await findMessage(longer.conversation.log, where)).toBe(true);

  const without = createSpokenConversation([older, newest]);
  without.keepOlder([said(ANN, 'Oldest', 0)]);
  const loads = vi.spyOn(without.conversation.log, 'loadOlder');
  expect(await findMessage(without.conversation.log, where)).toBe(false);
  expect(loads).not.toHaveBeenCalled();
});
