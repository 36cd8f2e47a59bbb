import { type Clock, nowSeconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { MAX_SECONDS_AHEAD } from './envelope.ts';
import type { ChatMessage } from './message.ts';

/** Holds messages from clocks that are ahead, until their time has come. */
export type EarlyEvents = {
  has(event: NostrEvent): boolean;
  messages(): readonly ChatMessage[];
  /**
   * Whether the event's message is too early, so that it waits here. Call this only for messages that are valid except for
   * their time, or strangers could fill all places. An event that finds no place is forgotten, and comes again on the next
   * visit.
   */
  holdBack(event: NostrEvent, message: ChatMessage): boolean;
  close(): void;
};

/** Messages from further ahead than this are never accepted. */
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
