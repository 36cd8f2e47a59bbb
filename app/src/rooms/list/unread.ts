import { type Attention, attentionKind } from '../../../../lib/chat/attention.ts';
import {
  buildConversation,
  type ConversationEntry,
  entriesSince,
  firstSince,
} from '../../../../lib/chat/conversation-view.ts';
import type { NamedMember } from '../../../../lib/chat/mentions.ts';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import type { RoomPolicy } from '../../../../lib/room/access/room-policy.ts';
import { isNamed, type ReadUpTo, unreadLate, unreadSince } from '../../records/late-messages.ts';
import type { UnreadCounts } from './room-watch.ts';

export type Reader = {
  readonly participant: string;
  /** By which others may call them. */
  readonly name: string | null;
};

/** Gives what counts the unread messages of a conversation. */
export function createUnreadCount(reader: Reader, policy: RoomPolicy | undefined) {
  const judge = createJudge(reader, policy);
  return (messages: readonly ChatMessage[], here: readonly NamedMember[], read: ReadUpTo): UnreadCounts => {
    const kinds = entriesSince(messages, unreadSince(read)).map(judge(here, read));
    return {
      people: kinds.filter((kind) => kind === 'person').length,
      agents: kinds.filter((kind) => kind === 'agent').length,
    };
  };
}

/** Gives what finds the first message that would be counted. */
export function createUnreadSearch(reader: Reader, policy: RoomPolicy | undefined) {
  const judge = createJudge(reader, policy);
  return (messages: readonly ChatMessage[], here: readonly NamedMember[], read: ReadUpTo): ConversationEntry | null => {
    const { entryOf } = buildConversation(messages);
    const attentionTo = judge(here, read);
    for (let at = firstSince(messages, unreadSince(read)); at < messages.length; at++) {
      const entry = entryOf(messages[at] as ChatMessage);
      if (entry && attentionTo(entry)) return entry;
    }
    return null;
  };
}

/** Who wants something of the reader by a message; null also for one that they have read. */
function createJudge(reader: Reader, policy: RoomPolicy | undefined) {
  const direct = policy?.members?.length === 2 && policy.members.includes(reader.participant);
  return (here: readonly NamedMember[], read: ReadUpTo) => {
    const members = [...here, reader];
    return (entry: ConversationEntry): Attention | null =>
      isUnread(entry, read) ? attentionKind(entry.original, reader.participant, members, { direct }) : null;
  };
}

function isUnread({ original, retracted }: ConversationEntry, read: ReadUpTo): boolean {
  const { readAt, readIds } = read;
  const { id, sentAt, replaces } = original;
  // what a correction without its original corrects was said before the read mark
  if (retracted || replaces !== undefined) return false;
  // a mark without ids covers its whole second
  const isAfter = sentAt > readAt || (sentAt === readAt && readIds.length > 0 && !readIds.includes(id));
  return isAfter || unreadLate(read).some((late) => isNamed(late, original));
}
