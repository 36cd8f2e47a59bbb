import { attentionKind } from '../../../../lib/chat/attention.ts';
import { type ConversationEntry, entriesSince } from '../../../../lib/chat/conversation-view.ts';
import type { NamedMember } from '../../../../lib/chat/mentions.ts';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import type { RoomPolicy } from '../../../../lib/room/access/room-policy.ts';
import type { ReadUpTo, UnreadCounts } from './room-watch.ts';

export type Reader = {
  readonly participant: string;
  /** By which others may call them. */
  readonly name: string | null;
};

/** Gives what counts the unread messages of a conversation that begins at or before the read mark. */
export function createUnreadCount(reader: Reader, policy: RoomPolicy | undefined) {
  const direct = policy?.members?.length === 2 && policy.members.includes(reader.participant);
  return (messages: readonly ChatMessage[], here: readonly NamedMember[], read: ReadUpTo): UnreadCounts => {
    const members = [...here, reader];
    const kinds = entriesSince(messages, read.readAt)
      .filter((entry) => isUnread(entry, read))
      .map(({ original }) => attentionKind(original, reader.participant, members, { direct }));
    return {
      people: kinds.filter((kind) => kind === 'person').length,
      agents: kinds.filter((kind) => kind === 'agent').length,
    };
  };
}

function isUnread({ original, retracted }: ConversationEntry, { readAt, readIds }: ReadUpTo): boolean {
  const { id, sentAt, replaces } = original;
  // what a correction without its original corrects was said before the read mark
  if (retracted || replaces !== undefined) return false;
  // a mark without ids covers its whole second
  return sentAt > readAt || (sentAt === readAt && readIds.length > 0 && !readIds.includes(id));
}
