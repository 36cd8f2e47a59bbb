import type { ConversationContext } from './conversation-context.ts';
import type { LateWords } from './late-words.ts';
import type { ChatMessage } from './message.ts';

/**
 * What this device said before it heard that the room had left the key. Others may refuse it, so it is said once more under the
 * present key, as it was: whoever has it already knows it by its id.
 */
export type SayAgain = {
  /** Whether this device says it again. Then it stands in the log meanwhile. */
  isDue(message: ChatMessage): boolean;
  close(): void;
};

export type SayAgainNeeds = {
  readonly isLate: LateWords['isLate'];
  isOwn(message: ChatMessage): boolean;
  canSend(): boolean;
  /** Under the present key. Afterwards it is not late any more. */
  say(message: ChatMessage): Promise<void>;
};

/** It may have been done on an earlier visit: then the newer one comes from the relays as well. */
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
