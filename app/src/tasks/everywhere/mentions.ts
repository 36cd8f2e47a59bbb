import { sentMs } from '../../../../lib/chat/message.ts';
import { isOneself, type Oneself } from '../../conversation/oneself.ts';
import { replySnippet } from '../../conversation/text/message-words.ts';
import type { UnreadMessage } from '../../conversation/unread.ts';

export type Mention = {
  readonly id: string;
  readonly participant: string;
  readonly text: string;
  readonly reason: 'Reply to you' | 'Mentioned you';
  readonly at: number;
};

const LONGEST_TEXT = 400;

/** What people have said to the reader and they have not read, the newest first. */
export const workspaceMentions = (unread: readonly UnreadMessage[], reader: Oneself): readonly Mention[] =>
  unread
    .filter(({ by, isForReader }) => by === 'person' && isForReader())
    .map(({ entry: { original, shown } }) => ({
      id: original.id,
      participant: original.participant,
      text: replySnippet(shown).slice(0, LONGEST_TEXT),
      reason: isOneself(reader, shown.reply?.participant) ? ('Reply to you' as const) : ('Mentioned you' as const),
      at: sentMs(original),
    }))
    .sort((a, b) => b.at - a.at || (a.id < b.id ? -1 : 1));
