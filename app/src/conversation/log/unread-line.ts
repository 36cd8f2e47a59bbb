import type { ConversationEntry } from '../../../../lib/chat/conversation-view.ts';
import { compareMessages } from '../../../../lib/chat/message.ts';

export type UnreadNow = {
  /** The first message that has not been read. */
  readonly first: ConversationEntry | null;
  /** It was said before the conversation was opened, which is still being filled with that. */
  readonly isOpening: boolean;
  /** The person sees what comes in. */
  readonly isSeen: boolean;
  readonly isLineInSight: boolean;
};

/**
 * Gives the message above which the line "New messages" stands, from the one before. The line shows what was missed, and
 * stays when that has been read: it moves on only for what is missed later, and never under the reader's eyes.
 */
export function moveUnreadLine(
  line: ConversationEntry | null,
  { first, isOpening, isSeen, isLineInSight }: UnreadNow,
): ConversationEntry | null {
  if (!first || first.key === line?.key) return line;
  if (isOpening) return first;
  const isAbove = line !== null && compareMessages(first.original, line.original) < 0;
  return isAbove || isSeen || isLineInSight ? line : first;
}
