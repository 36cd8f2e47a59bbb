import type { NostrEvent } from '../nostr/event.ts';
import type { HeldMessages } from './held-messages.ts';
import { type ChatMessage, messageKey, refOf } from './message.ts';

/** The way of events into a log. */
export type MessageIntake = {
  /** `lane` is absent for this device's own events that no relay has delivered yet. True when the log changed. */
  take(event: NostrEvent, lane?: ChatMessage['lane']): boolean;
  hasSeen(event: NostrEvent): boolean;
  /** Lets in messages from before the time at which the log began. */
  reachBack(sentAt: number): void;
};

const MOST_SEEN = 2000;

export function createMessageIntake(
  held: HeldMessages,
  since: number,
  open: (event: NostrEvent) => ChatMessage | null,
): MessageIntake {
  /** Relays send everything more than once. With each event the key of its message, or null when it was refused. */
  const seen = new Map<string, string | null>();

  /** The message of an event that is held now, null for a refused one. One that had to go may come again. */
  function recall({ id }: NostrEvent): ChatMessage | null | undefined {
    const key = seen.get(id);
    return key ? held.get(key) : key === null ? null : undefined;
  }

  function remember(event: NostrEvent, key: string | null): void {
    seen.set(event.id, key);
    if (seen.size > MOST_SEEN) seen.delete(seen.keys().next().value ?? '');
  }

  return {
    take(event, lane) {
      const known = recall(event);
      if (known === undefined) {
        if (event.created_at < since || held.isTooOld(event.created_at)) return false;
        const message = open(event);
        const isTaken = message !== null && message.sentAt >= since && held.add({ ...message, lane });
        remember(event, isTaken ? messageKey(refOf(message)) : null);
        return isTaken;
      }
      // an own message stands here before a relay has given it back
      if (!known || known.lane || !lane) return false;
      held.replace({ ...known, lane });
      return true;
    },
    hasSeen: (event) => recall(event) !== undefined,
    reachBack(sentAt) {
      since = Math.min(since, sentAt);
    },
  };
}
