import { type Clock, nowSeconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { MAX_SECONDS_AHEAD } from './envelope.ts';
import type { ChatMessage } from './message.ts';

/** Messages from clocks that are ahead. They wait here until their time has come. */
export type EarlyEvents = {
  has(event: NostrEvent): boolean;
  messages(): readonly ChatMessage[];
  /**
   * Whether it is too early for the event's message. Only for what is sound but for its time: strangers would fill the
   * place. One that finds none is forgotten, and comes again on the next visit.
   */
  holdBack(event: NostrEvent, message: ChatMessage): boolean;
  close(): void;
};

/** Whatever claims to be from later than that never has its time. */
export const LONGEST_WAIT_SECONDS = 24 * 60 * 60;
const MOST_WAITING = 100;

export function createEarlyEvents(clock: Clock, arrive: (event: NostrEvent) => void): EarlyEvents {
  const waiting = new Map<string, { readonly message: ChatMessage; stop(): void }>();
  return {
    has: ({ id }) => waiting.has(id),
    messages: () => [...waiting.values()].map(({ message }) => message),
    holdBack(event, message) {
      const seconds = message.sentAt - MAX_SECONDS_AHEAD - nowSeconds(clock);
      if (seconds <= 0) return false;
      if (waiting.size < MOST_WAITING) {
        const stop = clock.later(() => {
          waiting.delete(event.id);
          arrive(event);
        }, seconds * 1000);
        waiting.set(event.id, { message, stop });
      }
      return true;
    },
    close() {
      for (const { stop } of waiting.values()) stop();
      waiting.clear();
    },
  };
}
