import type { Seconds } from '../flow/clock.ts';
import { type NostrEvent, signEvent, type UnsignedEvent } from '../nostr/event.ts';

export const DELETION_KIND = 5;

/**
 * Returns signed requests to delete the events, by their author. They are made one by one: each is sent before the next is
 * signed.
 */
export type DeletionRequests = (
  events: readonly NostrEvent[],
  now: Seconds,
) => AsyncIterable<NostrEvent> | Iterable<NostrEvent>;

/** Relays refuse events with many more tags. */
export const MOST_IN_REQUEST = 300;

/** A request to delete these events of its signer, and all events at these addresses. */
export function tidyUpDeletion(
  events: readonly NostrEvent[],
  now: Seconds,
  addresses: readonly string[] = [],
): UnsignedEvent {
  const kinds = [...new Set(events.map(({ kind }) => kind))].sort((a, b) => a - b);
  const tags = [
    ...events.map(({ id }) => ['e', id]),
    ...addresses.map((address) => ['a', address]),
    ...kinds.map((kind) => ['k', String(kind)]),
  ];
  return { kind: DELETION_KIND, created_at: now, tags, content: 'Left this Quendle room and tidied up.' };
}

export type MakeDeletion = (events: readonly NostrEvent[], now: Seconds) => UnsignedEvent;

/** For the events that one key of this device has signed. */
export const requestsBy = (secretKey: Uint8Array, make: MakeDeletion = tidyUpDeletion): DeletionRequests =>
  function* (events, now) {
    for (let at = 0; at < events.length; at += MOST_IN_REQUEST) {
      yield signEvent(make(events.slice(at, at + MOST_IN_REQUEST), now), secretKey);
    }
  };
