import { type Attention, attentionKind } from '../../../lib/chat/attention.ts';
import {
  buildConversation,
  type ConversationEntry,
  entriesSince,
  firstSince,
} from '../../../lib/chat/conversation-view.ts';
import { mentionsMe, type NamedMember } from '../../../lib/chat/mentions.ts';
import type { ChatMessage } from '../../../lib/chat/message.ts';
import { isPrivateChat, type RoomPolicy } from '../../../lib/room/access/room-policy.ts';
import { isNamed, type ReadUpTo, unreadLate, unreadSince } from '../records/late-messages.ts';
import { isOneself, keysOf, type Oneself } from './oneself.ts';

export type Reader = Oneself & {
  /** The name by which others may mention them. */
  readonly name: string | null;
};

export type UnreadMessage = {
  readonly entry: ConversationEntry;
  readonly by: Attention;
  /** It answers what the reader has said. */
  readonly isAnswer: boolean;
  /** It names the reader, or answers them. */
  isForReader(): boolean;
};

/** Gives a function that finds the unread messages of a conversation. `minutes`: agents write there, for all members. */
export function createUnreadList(reader: Reader, policy: RoomPolicy | undefined, minutes = false) {
  const judge = createJudge(reader, policy, minutes);
  return (messages: readonly ChatMessage[], here: readonly NamedMember[], read: ReadUpTo) => {
    const attentionTo = judge(here, read);
    const names = ({ shown }: ConversationEntry) =>
      keysOf(reader).some((key) => mentionsMe(shown, key, [...here, reader]));
    return entriesSince(messages, unreadSince(read)).flatMap((entry): readonly UnreadMessage[] => {
      const by = attentionTo(entry);
      const isAnswer = isOneself(reader, entry.original.reply?.participant);
      return by ? [{ entry, by, isAnswer, isForReader: () => isAnswer || names(entry) }] : [];
    });
  };
}

/** Gives what finds the first message that would be counted. */
export function createUnreadSearch(reader: Reader, policy: RoomPolicy | undefined) {
  const judge = createJudge(reader, policy, false);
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
function createJudge(reader: Reader, policy: RoomPolicy | undefined, minutes: boolean) {
  const direct = isPrivateChat(policy, reader.participant);
  return (here: readonly NamedMember[], read: ReadUpTo) => {
    const members = [...here, reader];
    return (entry: ConversationEntry): Attention | null => {
      const { original } = entry;
      if (!isUnread(entry, read) || isOneself(reader, original.participant)) return null;
      for (const key of keysOf(reader)) {
        const kind = attentionKind(original, key, members, { direct, minutes });
        if (kind) return kind;
      }
      return null;
    };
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
