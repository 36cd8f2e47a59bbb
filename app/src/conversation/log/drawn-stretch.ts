import { buildConversation, type ConversationEntry, firstSince } from '../../../../lib/chat/conversation-view.ts';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import type { Seconds } from '../../../../lib/flow/clock.ts';

/** What is drawn of a long conversation: the messages around the one that is being read. */
export type DrawnStretch = {
  /** Oldest first. */
  readonly entries: readonly ConversationEntry[];
  /** Their neighbours, which are not drawn. */
  readonly before: ConversationEntry | undefined;
  readonly after: ConversationEntry | undefined;
  /** It was drawn around this second. */
  readonly middle: number;
};

/** Messages to each side: many more than fit on a screen, and few enough to be drawn in a moment. */
const REACH = 300;
/** So far from the middle somebody may read before it moves. What remains to the end must be more than a screen holds. */
const CALM = 200;

/** At the newest messages, whatever their time is. */
export const NEWEST = Number.POSITIVE_INFINITY;

/** `readAt` is the second in which the message was sent that is being read. The list is in order of time. */
export function moveStretch(messages: readonly ChatMessage[], readAt: Seconds, middle: number): DrawnStretch {
  const stretch = stretchAround(messages, middle);
  return canStay(stretch, readAt) ? stretch : stretchAround(messages, readAt);
}

/** Whether the same stretch will do for somebody who reads there. */
export function canStay({ entries, middle }: DrawnStretch, readAt: Seconds): boolean {
  if (readAt === middle) return true;
  return readAt !== NEWEST && Math.abs(countBefore(entries, readAt) - countBefore(entries, middle)) <= CALM;
}

function countBefore(entries: readonly ConversationEntry[], second: number): number {
  const next = entries.findIndex(({ original }) => original.sentAt >= second);
  return next < 0 ? entries.length : next;
}

function stretchAround(messages: readonly ChatMessage[], middle: number): DrawnStretch {
  const start = firstSince(messages, middle);
  const above = entriesFrom(messages, start - 1, -1);
  const below = entriesFrom(messages, start, 1);
  return {
    entries: [...above.slice(0, REACH).reverse(), ...below.slice(0, REACH)],
    before: above[REACH],
    after: below[REACH],
    middle,
  };
}

/** One more than is drawn. */
function entriesFrom(messages: readonly ChatMessage[], start: number, step: 1 | -1): readonly ConversationEntry[] {
  const { entryOf } = buildConversation(messages);
  const entries: ConversationEntry[] = [];
  for (let at = start; entries.length <= REACH; at += step) {
    const message = messages[at];
    if (!message) break;
    const entry = entryOf(message);
    if (entry) entries.push(entry);
  }
  return entries;
}
