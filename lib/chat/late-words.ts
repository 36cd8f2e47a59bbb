import type { ConversationContext } from './conversation-context.ts';
import { CONTROL_CHANNEL } from './logo-image.ts';
import type { ChatMessage } from './message.ts';

/** The sender, time and key of a message. */
export type Word = Pick<ChatMessage, 'participant' | 'sentAt' | 'stream'>;

/**
 * A person who once had a key of the room can write under it for ever. So under a key that the room has left, only messages
 * that were sent before are accepted. Their date is the sender's own claim: such a message may be read, and gives its sender no
 * rights.
 */
export type LateWords = {
  /**
   * Whether the message was sent after the room had left its key, or under a key that lost to another. This also applies when
   * this device lacks the new key.
   */
  isLate(word: Word): boolean;
  counts(word: Word): boolean;
};

/** What is known of the people in the room. */
export type LateWordsNeeds = {
  /**
   * Whether a person belongs to the room. Members may learn late of a new key. Without this function, no late message is
   * accepted.
   */
  readonly isMember?: ((participant: string) => boolean) | undefined;
  /** A removed member still has the room's earlier keys, and could continue to write under them. */
  readonly isRemoved?: ((participant: string) => boolean) | undefined;
};

/** Members get a new key at different times. */
export const LATE_SECONDS = 300;

const nobody = () => false;

export function createLateWords(
  { streams, channel }: Pick<ConversationContext, 'streams' | 'channel'>,
  { isMember = nobody, isRemoved = nobody }: LateWordsNeeds,
): LateWords {
  /** On this channel, members change settings for everybody. Present settings are repeated under each key. */
  const isControl = channel === CONTROL_CHANNEL;

  /** Null for a key that this device has no more. Its messages were checked while the key was known. */
  const keyOf = ({ stream = '' }: Word) => streams.find(stream);

  function isLate(word: Word): boolean {
    const key = keyOf(word);
    return key !== null && (key.lost || word.sentAt > key.leftAt);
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
