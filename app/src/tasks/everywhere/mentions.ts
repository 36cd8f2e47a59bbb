import { refOf, sentMs } from '../../../../lib/chat/message.ts';
import type { SentMessage } from '../../conversation/log/find-message.ts';
import { replySnippet } from '../../conversation/text/message-words.ts';
import type { UnreadMessage } from '../../conversation/unread.ts';

export type Mention = {
  readonly message: SentMessage;
  readonly text: string;
  readonly reason: 'Reply to you' | 'Mentioned you';
};

const LONGEST_TEXT = 400;

/** Unread messages that reply to the reader or mention them, the newest first. */
export const workspaceMentions = (unread: readonly UnreadMessage[]): readonly Mention[] =>
  unread
    .filter(({ by, isForReader }) => by === 'person' && isForReader())
    .sort(({ entry: { original: a } }, { entry: { original: b } }) => sentMs(b) - sentMs(a) || (a.id < b.id ? -1 : 1))
    .map(({ entry: { original, shown }, isAnswer }) => ({
      message: { ...refOf(original), sentAt: original.sentAt },
      text: replySnippet(shown).slice(0, LONGEST_TEXT),
      reason: isAnswer ? ('Reply to you' as const) : ('Mentioned you' as const),
    }));
