import type { Clock } from '../flow/clock.ts';
import { createListeners } from '../flow/listeners.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { createEarlyEvents } from './early-events.ts';
import { createHeldMessages, type HeldMessages, WINDOW_MESSAGES } from './held-messages.ts';
import type { ChatMessage } from './message.ts';

/** What blocked people say. Nobody reads it, but they must not learn of that: it is confirmed like what others say. */
export type HiddenMessages = {
  readonly list: readonly ChatMessage[];
  /** Told of all of them when there is another one. */
  onChange(listener: (messages: readonly ChatMessage[]) => void): () => void;
};

type Intake = HiddenMessages & {
  /** Undefined for an event that comes again when its time has come, null for any other. */
  take(event: NostrEvent, message: ChatMessage): null | undefined;
  close(): void;
};

/** The same rules hold there as for what is shown: a difference would tell. `shown` is the log beside which they stand. */
export function createHiddenMessages(
  clock: Clock,
  shown: Pick<HeldMessages, 'isTooOld'>,
  arrive: (event: NostrEvent) => void,
): Intake {
  const held = createHeldMessages(WINDOW_MESSAGES);
  const early = createEarlyEvents(clock, arrive);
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
