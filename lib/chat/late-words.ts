import type { ConversationContext } from './conversation-context.ts';
import { CONTROL_CHANNEL } from './logo-image.ts';
import type { ChatMessage } from './message.ts';

/** Who said something when, and under which key. */
export type Word = Pick<ChatMessage, 'participant' | 'sentAt' | 'stream'>;

/**
 * Whoever had a key of the room once can write under it for ever. So of what comes under a key that the room has left, only that
 * counts which was sent before. Its date is its sender's own: such a word may be read, and gives nobody any rights.
 */
export type LateWords = {
  /** It was sent when the room had left the key, also for one that this device lacks, or under a key that lost to another. */
  isLate(word: Word): boolean;
  counts(word: Word): boolean;
};

/** What is known of the people in the room. */
export type LateWordsNeeds = {
  /** Who belongs to the room. They may hear late of a new key. Without it, nobody may. */
  readonly isMember?: ((participant: string) => boolean) | undefined;
  /** Whoever was removed still has the room's earlier keys, and could go on writing under them. */
  readonly isRemoved?: ((participant: string) => boolean) | undefined;
};

/** Members hear of a new key at different times. */
export const LATE_SECONDS = 300;

const nobody = () => false;

export function createLateWords(
  { streams, channel }: Pick<ConversationContext, 'streams' | 'channel'>,
  { isMember = nobody, isRemoved = nobody }: LateWordsNeeds,
): LateWords {
  /** There people change the room for everybody. What still holds is said again under each key. */
  const isControl = channel === CONTROL_CHANNEL;

  /** None for one left long ago. What was said then was judged while it was known. */
  const keyOf = ({ stream }: Word) => streams.list.find(({ id }) => id === stream);

  function isLate(word: Word): boolean {
    const key = keyOf(word);
    return key !== undefined && (key.lost || word.sentAt > key.leftAt);
  }

  return {
    isLate,
    counts(word) {
      const { participant, sentAt } = word;
      const key = keyOf(word);
      if (isControl && isRemoved(participant)) return false;
      if (key === streams.current && !isLate(word)) return true;
      if (isMember(participant)) return !key || key.lost || sentAt <= key.leftAt + LATE_SECONDS;
      return !isControl && !isLate(word);
    },
  };
}
