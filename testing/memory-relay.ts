import { isEphemeralKind } from 'nostr-tools/kinds';
import type { Filter, NostrEvent } from '../lib/nostr/event.ts';
import { matchesAny } from '../lib/nostr/filter.ts';
import { StoredAnswer } from '../lib/nostr/stored-answer.ts';
import type { Transport } from '../lib/nostr/transport.ts';

type Subscription = {
  readonly filters: readonly Filter[];
  readonly onEvent: (event: NostrEvent, source: string, isStored: boolean) => void;
};

const SOURCE = 'wss://memory.example/';
const LARGEST_FRAME = 65_536;

export type MemoryRelay = {
  /** One device's way to the relay. */
  connect(): Transport;
  /** Everything that was accepted, ephemeral events too, oldest first. */
  readonly events: readonly NostrEvent[];
  /** Gives the error that a publication ends with, or nothing. An error `kept` still stores and delivers the event. */
  refuse: (event: NostrEvent) => { readonly error: Error; readonly kept?: boolean } | null;
  /** It has lost everything. */
  forget(): void;
  /** It has lost this event. */
  lose(id: string): void;
};

/** A relay for Node tests: keeps events as NIP-01 says, newest first, and delivers in a later turn as a socket would. */
export function createMemoryRelay(): MemoryRelay {
  const events: NostrEvent[] = [];
  const subscriptions = new Set<Subscription>();

  function accept(event: NostrEvent): void {
    if (events.some(({ id }) => id === event.id)) return;
    events.push(event);
    for (const subscription of subscriptions) {
      if (matchesAny(subscription.filters, event)) later(subscription, event, false);
    }
  }

  const later = (subscription: Subscription, event: NostrEvent, isStored: boolean) =>
    queueMicrotask(() => subscriptions.has(subscription) && subscription.onEvent(event, SOURCE, isStored));

  const relay: MemoryRelay = {
    events,
    refuse: () => null,
    forget: () => void events.splice(0),
    lose(id) {
      const at = events.findIndex((event) => event.id === id);
      if (at >= 0) events.splice(at, 1);
    },
    connect: () => {
      const own = new Set<Subscription>();
      return {
        async publish(event) {
          if (JSON.stringify(['EVENT', event]).length > LARGEST_FRAME)
            throw new Error('every relay rejected the event (too large)');
          const refusal = relay.refuse(event);
          if (!refusal || refusal.kept) accept(event);
          if (refusal) throw refusal.error;
        },
        subscribe(filters, onEvent, onStoredEnd) {
          const subscription = { filters, onEvent };
          own.add(subscription);
          subscriptions.add(subscription);
          const answer = new StoredAnswer(filters);
          for (const event of storedFor(events, filters)) {
            answer.add(event);
            later(subscription, event, true);
          }
          queueMicrotask(() => subscriptions.has(subscription) && onStoredEnd?.(answer.wholeSince));
          return () => void subscriptions.delete(subscription);
        },
        describe: () => [{ url: SOURCE, read: true, write: true }],
        close() {
          for (const subscription of own) subscriptions.delete(subscription);
        },
      };
    },
  };
  return relay;
}

function storedFor(events: readonly NostrEvent[], filters: readonly Filter[]): readonly NostrEvent[] {
  const kept = events
    .filter((event) => !isEphemeralKind(event.kind))
    .sort((a, b) => b.created_at - a.created_at || (a.id < b.id ? -1 : 1));
  const found = filters.flatMap((filter) => kept.filter((event) => matchesAny([filter], event)).slice(0, filter.limit));
  return [...new Set(found)];
}
