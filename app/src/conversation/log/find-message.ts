import type { ConversationLog } from '../../../../lib/chat/conversation-log.ts';
import { type MessageRef, messageKey, refOf } from '../../../../lib/chat/message.ts';
import type { Seconds } from '../../../../lib/flow/clock.ts';

/** A message as another part of the program refers to it. */
export type SentMessage = MessageRef & { readonly sentAt: Seconds };

/** Further back, people look by themselves. */
const MOST_LOADS = 10;
const PAGE = 100;
/** For a message that the person has chosen in a search, the log goes back as far as it takes. */
export const HOWEVER_FAR = { mostLoads: Number.POSITIVE_INFINITY, page: 500 };

/** Waits for a message that is still on its way to the log, or further back than it reaches. Gives whether it is there now. */
export async function findMessage(
  chat: Pick<ConversationLog, 'messages' | 'enoughToShow' | 'hasOlder' | 'loadOlder'>,
  wanted: SentMessage,
  { mostLoads, page } = { mostLoads: MOST_LOADS, page: PAGE },
): Promise<boolean> {
  const key = messageKey(wanted);
  const isThere = () => chat.messages().some((message) => messageKey(refOf(message)) === key);
  const isPast = () => (chat.messages()[0]?.sentAt ?? Number.POSITIVE_INFINITY) < wanted.sentAt;
  if (!isThere()) await chat.enoughToShow;
  try {
    for (let loads = 0; loads < mostLoads && !isThere() && !isPast() && chat.hasOlder; loads++) {
      await chat.loadOlder(page);
    }
  } catch (error) {
    console.warn('Older messages could not be searched for one of them:', error);
  }
  return isThere();
}
