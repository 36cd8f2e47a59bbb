import type { ConversationContext } from './conversation-context.ts';
import type { LateWords } from './late-words.ts';
import type { ChatMessage } from './message.ts';

/**
 * Repeats messages that this device sent before it learned that the room had left the key. Other members may have refused them,
 * so they are sent once more, unchanged, under the present key. Members who have them recognise them by their id.
 */
export type SayAgain = {
  /** Whether this device will repeat the message, which then stays in the log meanwhile. */
  isDue(message: ChatMessage): boolean;
  close(): void;
};

export type SayAgainNeeds = {
  readonly isLate: LateWords['isLate'];
  isOwn(message: ChatMessage): boolean;
  canSend(): boolean;
  /** Repeats the message under the present key. Afterwards it no longer counts as late. */
  say(message: ChatMessage): Promise<void>;
};

/** An earlier visit may have repeated the message already. Then the newer one comes from the relays within this time. */
const FIRST_WAIT_MS = 5000;
const LONGEST_WAIT_MS = 5 * 60 * 1000;

export function createSayAgain(context: ConversationContext, needs: SayAgainNeeds): SayAgain {
  const { clock, held, signal } = context;
  const { isLate, isOwn, canSend, say } = needs;
  let stopWaiting = () => {};
  let isSaying = false;
  const isDue = (message: ChatMessage) => isLate(message) && isOwn(message);

  function tryAfter(milliseconds: number): void {
    stopWaiting();
    stopWaiting = clock.later(() => isSaying || void sayAll(milliseconds), milliseconds);
  }

  async function sayAll(waited: number): Promise<void> {
    isSaying = true;
    try {
      for (const message of canSend() ? held.list.filter(isDue) : []) await say(message);
    } catch (error) {
      if (!signal.aborted) console.warn('A message could not be sent again under the room’s new key yet:', error);
    }
    isSaying = false;
    if (!signal.aborted && held.list.some(isDue)) tryAfter(Math.min(2 * waited, LONGEST_WAIT_MS));
  }

  return {
    isDue(message) {
      if (!isDue(message)) return false;
      tryAfter(FIRST_WAIT_MS);
      return true;
    },
    close: () => stopWaiting(),
  };
}
