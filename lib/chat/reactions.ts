import { isRecord } from '../check.ts';
import { type MessageRef, parseMessageRef } from './message.ts';

/** Names the message that it is about. */
export type Reaction = MessageRef & {
  readonly emoji: string;
  /** False takes the reaction back. */
  readonly active: boolean;
  /** Grows with each change of mind: the highest one counts. */
  readonly revision: number;
  /** With a thumbs-up: how an agent confirms that it got a message. */
  readonly receipt?: 'received';
};

/** Thumbs up and down, heart, face palm, tears of joy, party, eyes, folded hands, crying, hundred points. */
export const QUICK_REACTIONS: readonly string[] = ['👍', '👎', '❤️', '🤦', '😂', '🎉', '👀', '🙏', '😢', '💯'];

const MAX_REVISION = 2 ** 31 - 1;
const isQuickReaction = (emoji: string) => QUICK_REACTIONS.includes(emoji);

/** Whoever knows more emoji than the quick ones says so with `isAllowed`. */
export function parseReaction(
  value: unknown,
  isAllowed: (emoji: string) => boolean = isQuickReaction,
): Reaction | null {
  const target = parseMessageRef(value);
  if (!target || !isRecord(value)) return null;
  const { emoji, active, revision, receipt } = value;
  if (typeof emoji !== 'string' || !isAllowed(emoji) || typeof active !== 'boolean') return null;
  if (!Number.isInteger(revision) || Number(revision) < 1 || Number(revision) > MAX_REVISION) return null;
  if (receipt !== undefined && receipt !== 'received') return null;
  return { ...target, emoji, active, revision: Number(revision), ...(receipt && { receipt }) };
}
