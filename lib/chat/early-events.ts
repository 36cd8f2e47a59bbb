import { type Clock, nowSeconds, type Seconds } from '../flow/clock.ts';
import { createTimer } from '../flow/timer.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { MAX_SECONDS_AHEAD } from './envelope.ts';
import type { ChatMessage } from './message.ts';

/**
 * Holds messages from clocks that are ahead, until their time has come. When this computer's own clock is behind, all new
 * messages are such, and they come as soon as it is right.
 */
export type EarlyEvents<Source = void> = {
  has(event: NostrEvent): boolean;
  messages(): readonly ChatMessage[];
  /**
   * Whether the event's message is too early, so that it waits here. Call this only for messages that are valid except for
   * their time, or strangers could fill all places.
   */
  holdBack(event: NostrEvent, message: ChatMessage, source: Source): boolean;
  close(): void;
};

export type EarlyEventsNeeds<Source> = {
  /** Called with an event whose time has come. */
  arrive(event: NostrEvent, source: Source): void;
  /** Called when the time of an event has come that found no place here. It has to be read again. */
  readAgain(): void;
};

type Waiting<Source> = { readonly event: NostrEvent; readonly message: ChatMessage; readonly source: Source };

/** Messages from further ahead than this do not wait here. */
export const LONGEST_WAIT_SECONDS = 24 * 60 * 60;
const MOST_WAITING = 100;
/** No timer tells when a person, or the computer itself, has corrected the time of day. */
const LOOK_MS = 60_000;

export function createEarlyEvents<Source = void>(
  clock: Clock,
  { arrive, readAgain }: EarlyEventsNeeds<Source>,
): EarlyEvents<Source> {
  const waiting = new Map<string, Waiting<Source>>();
  /** The time of the first event that found no place. */
  let firstForgotten = Number.POSITIVE_INFINITY;
  const timer = createTimer(clock, look);

  const secondsUntil = (sentAt: Seconds) => sentAt - MAX_SECONDS_AHEAD - nowSeconds(clock);

  function lookLater(): void {
    const first = Math.min(firstForgotten, ...[...waiting.values()].map(({ message }) => message.sentAt));
    if (first < Number.POSITIVE_INFINITY) timer.set(Math.min(secondsUntil(first) * 1000, LOOK_MS));
  }

  function look(): void {
    for (const { event, message, source } of [...waiting.values()]) {
      if (secondsUntil(message.sentAt) > 0) continue;
      waiting.delete(event.id);
      arrive(event, source);
    }
    if (secondsUntil(firstForgotten) <= 0) {
      firstForgotten = Number.POSITIVE_INFINITY;
      readAgain();
    }
    lookLater();
  }

  function forget({ sentAt }: ChatMessage): void {
    firstForgotten = Math.min(firstForgotten, sentAt);
  }

  return {
    has: ({ id }) => waiting.has(id),
    messages: () => [...waiting.values()].map(({ message }) => message),
    holdBack(event, message, source) {
      const seconds = secondsUntil(message.sentAt);
      if (seconds <= 0) return false;
      if (seconds > LONGEST_WAIT_SECONDS) forget(message);
      else waiting.set(event.id, { event, message, source });
      if (waiting.size > MOST_WAITING) {
        const last = [...waiting.values()].reduce((a, b) => (b.message.sentAt >= a.message.sentAt ? b : a));
        waiting.delete(last.event.id);
        forget(last.message);
      }
      lookLater();
      return true;
    },
    close() {
      timer.stop();
      waiting.clear();
    },
  };
}
