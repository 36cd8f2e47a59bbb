import { isRecord } from '../check.ts';
import { isAllowedReactionEmoji } from '../emoji/reaction-emoji.ts';
import {
  type ChatMessage,
  compareMessages,
  type MessageRef,
  messageKey,
  parseMessageRef,
  type Reaction,
} from './message.ts';
import { indexMessages } from './message-index.ts';

type ReactionMessage = ChatMessage & { readonly reaction: Reaction };

/** The reactions to the messages of a conversation. */
export type ReactionIndex = {
  /**
   * By emoji, the newest reaction of each person, also when it takes the emoji back. The quick ones come first, in their fixed
   * order, then the others in the order of their first use.
   */
  for(target: MessageRef): ReadonlyMap<string, readonly ReactionMessage[]>;
};

/** Thumbs up and down, heart, face palm, tears of joy, party, eyes, folded hands, crying, hundred points. */
export const QUICK_REACTIONS: readonly string[] = ['👍', '👎', '❤️', '🤦', '😂', '🎉', '👀', '🙏', '😢', '💯'];

/** The result for most messages, which have no reactions. */
const NONE: ReadonlyMap<string, readonly ReactionMessage[]> = new Map(QUICK_REACTIONS.map((emoji) => [emoji, []]));

const MAX_REVISION = 2 ** 31 - 1;

export function parseReaction(value: unknown): Reaction | null {
  const target = parseMessageRef(value);
  if (!target || !isRecord(value)) return null;
  const { emoji, active, revision, receipt } = value;
  if (!isAllowedReactionEmoji(emoji) || typeof active !== 'boolean') return null;
  if (!Number.isInteger(revision) || Number(revision) < 1 || Number(revision) > MAX_REVISION) return null;
  if (receipt !== undefined && receipt !== 'received') return null;
  return { ...target, emoji, active, revision: Number(revision), ...(receipt && { receipt }) };
}

export const reactionIndex = (messages: readonly ChatMessage[]): ReactionIndex => ({
  for: (target) => groupReactions(indexMessages(messages).about(messageKey(target))),
});

/** Takes all messages that refer to one message. */
export function groupReactions(about: readonly ChatMessage[]): ReadonlyMap<string, readonly ReactionMessage[]> {
  const reactions = about.filter(isReaction);
  if (reactions.length === 0) return NONE;
  /** By emoji, then by person. */
  const newest = new Map(QUICK_REACTIONS.map((emoji) => [emoji, new Map<string, ReactionMessage>()]));
  for (const message of reactions) {
    const { reaction, participant } = message;
    const byPerson = newest.get(reaction.emoji) ?? new Map<string, ReactionMessage>();
    newest.set(reaction.emoji, byPerson);
    const known = byPerson.get(participant);
    if (!known || isNewer(message, known)) byPerson.set(participant, message);
  }
  return new Map(Array.from(newest, ([emoji, byPerson]) => [emoji, [...byPerson.values()]]));
}

/** The reaction that `me` sends by pressing that emoji under a message. */
export function toggleReaction(index: ReactionIndex, target: MessageRef, me: string, emoji: string): Reaction {
  const current = index
    .for(target)
    .get(emoji)
    ?.find(({ participant }) => participant === me)?.reaction;
  const { messageId, participant } = target;
  const next = { messageId, participant, emoji, active: !current?.active, revision: (current?.revision ?? 0) + 1 };
  const reaction = parseReaction(next);
  if (!reaction) throw new Error('This reaction cannot be updated');
  return reaction;
}

/** The text of the reaction's message, for programs that know no reactions. */
export const reactionText = ({ active, emoji, messageId }: Reaction): string =>
  active ? `Reacted ${emoji} to message ${messageId}` : `Removed reaction ${emoji} from message ${messageId}`;

const isReaction = (message: ChatMessage): message is ReactionMessage => message.reaction !== undefined;

const isNewer = (a: ReactionMessage, b: ReactionMessage) =>
  (a.reaction.revision - b.reaction.revision || compareMessages(a, b)) > 0;
