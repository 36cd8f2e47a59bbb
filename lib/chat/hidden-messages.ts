import type { Clock } from '../flow/clock.ts';
import { createListeners } from '../flow/listeners.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { createEarlyEvents, type EarlyEventsNeeds } from './early-events.ts';
import { createHeldMessages, type HeldMessages, WINDOW_MESSAGES } from './held-messages.ts';
import type { ChatMessage } from './message.ts';

/**
 * The messages of blocked people. They are not shown, but they are confirmed like all others, so that their senders do not
 * notice that they are blocked.
 */
export type HiddenMessages = {
  readonly list: readonly ChatMessage[];
  /** The listener gets the whole list when a message was added. */
  onChange(listener: (messages: readonly ChatMessage[]) => void): () => void;
};

type Intake = HiddenMessages & {
  /** Undefined for an event that will be read again when its time has come, null for any other. */
  take(event: NostrEvent, message: ChatMessage): null | undefined;
  close(): void;
};

/**
 * The rules are the same as for shown messages, because senders could notice a difference. `shown` is the log beside which
 * these stand.
 */
export function createHiddenMessages(
  clock: Clock,
  shown: Pick<HeldMessages, 'isTooOld'>,
  needs: EarlyEventsNeeds<void>,
): Intake {
  const held = createHeldMessages(WINDOW_MESSAGES);
  const early = createEarlyEvents(clock, needs);
  const changes = createListeners<[messages: readonly ChatMessage[]]>('hidden messages');
  return {
    list: held.list,
    onChange: changes.add,
    take(event, message) {
      if (early.has(event) || early.holdBack(event, message)) return undefined;
      if (!shown.isTooOld(message.sentAt) && held.add(message)) changes.tell(held.list);
      return null;
    },
    close() {
      early.close();
      changes.clear();
    },
  };
}
