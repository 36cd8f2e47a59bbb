import type { ChatMessage } from '../../../lib/chat/message.ts';
import { ASKED_AGAIN_SECONDS } from '../../../lib/chat/whole-span.ts';
import { isMessageId, isRecord, isWholeNumber } from '../../../lib/check.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';

/**
 * A message that was sent before something that the person has read, and came after it: its sender had no connection, or a wrong
 * clock. The mark of how far the person has read does not cover it.
 */
export type LateMessage = {
  /** The beginning of the message's own id, by which all devices of the person know it. */
  readonly id: string;
  /** When the message was sent, in whole seconds. */
  readonly at: Seconds;
  readonly isRead: boolean;
  /** Whether the message came late to another device. This one tells that it was read, should it have had it in time. */
  readonly isAsked: boolean;
};

/** How far a person has read, in whole seconds, with the ids that they have read of those of the very last one. */
export type ReadUpTo = {
  readonly readAt: Seconds;
  readonly readIds: readonly string[];
  readonly late?: readonly LateMessage[] | undefined;
};

const NAME_LENGTH = 32;
const KEPT_SECONDS = 30 * 24 * 60 * 60;
/**
 * How many late messages are kept. The person's devices tell each other of all in one event, and relays take none that is too
 * large.
 */
const MOST_LATE = 300;

const NONE: readonly never[] = [];

/** Whether this late message is meant. Two messages may have the same id, because their senders choose it. */
export const isNamed = ({ id, at }: LateMessage, message: Pick<ChatMessage, 'id' | 'sentAt'>): boolean =>
  at === message.sentAt && id === message.id.slice(0, NAME_LENGTH);

/** The record of a message that comes late to this device. */
export const lateMessage = ({ id, sentAt }: Pick<ChatMessage, 'id' | 'sentAt'>): LateMessage => ({
  id: id.slice(0, NAME_LENGTH),
  at: sentAt,
  isRead: false,
  isAsked: false,
});

export const unreadLate = ({ late = NONE }: Pick<ReadUpTo, 'late'>): readonly LateMessage[] =>
  late.filter(({ isRead }) => !isRead);

/** The second before which everything was read. */
export const unreadSince = (read: ReadUpTo): number => Math.min(read.readAt, ...unreadLate(read).map(({ at }) => at));

/** Where a log has to begin that shows all that is unread, and all that may still come late. 0 for its usual beginning. */
export const watchedSince = (read: ReadUpTo): number =>
  Math.max(0, Math.min(read.readAt - ASKED_AGAIN_SECONDS, unreadSince(read)));

/** Keeps the newest late messages that are not too old yet. By the dates of messages: all devices leave out the same ones. */
export function keepNewest<T extends { readonly at: Seconds }>(late: readonly T[], readAt: Seconds): readonly T[] {
  return late
    .filter(({ at }) => at >= readAt - KEPT_SECONDS)
    .sort((a, b) => a.at - b.at)
    .slice(-MOST_LATE);
}

/** Joins two lists of late messages. A message that was read in one of them counts as read. */
export function joinLate(
  late: readonly LateMessage[] = NONE,
  more: readonly LateMessage[] = NONE,
): readonly LateMessage[] {
  const all = new Map(late.map((each) => [each.id, each]));
  for (const each of more) {
    const known = all.get(each.id);
    if (known && known.at > each.at) continue;
    const isSame = known?.at === each.at;
    const isRead = each.isRead || (isSame && known.isRead);
    all.set(each.id, { ...each, isRead, isAsked: each.isAsked && (!isSame || known.isAsked) });
  }
  return [...all.values()];
}

export function readLateMessages(value: unknown): readonly LateMessage[] | null {
  return Array.isArray(value) ? value.flatMap((each) => readOne(each) ?? []) : null;
}

function readOne(value: unknown): LateMessage | null {
  if (!isRecord(value) || !isMessageId(value.id) || !isWholeNumber(value.at)) return null;
  return { id: value.id, at: value.at, isRead: value.isRead === true, isAsked: value.isAsked === true };
}
