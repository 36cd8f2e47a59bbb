import { compareEvents, type Event, sortEvents } from 'nostr-tools/core';
import { type Filter, matchFilter } from 'nostr-tools/filter';
import { isAddressableKind, isReplaceableKind } from 'nostr-tools/kinds';
import type { Journal } from './event-journal.ts';

/** Why an event was not taken in. */
export type NotAdded = 'known' | 'outdated' | 'deleted';

const DELETION = 5;

/** The events of a relay, in memory and, given a journal, kept there too. */
export class EventStore {
  /** By the address that a newer event replaces; where there is none, by the event's id. */
  readonly events = new Map<string, Event>();
  /** `<author>:<id>` and, for addresses, the time up to which their events are gone. */
  readonly #deletedIds = new Set<string>();
  readonly #deletedUntil = new Map<string, number>();
  readonly #journal: Journal<Event> | null = null;
  readonly #now: () => number;

  constructor(now: () => number, journal?: Journal<Event>) {
    this.#now = now;
    if (!journal) return;
    const { values, lines } = journal.read();
    for (const event of values) if (!hasExpired(event, now())) this.add(event);
    if (this.events.size < lines) journal.rewrite(this.events.values());
    this.#journal = journal;
  }

  /** Takes in an event that was checked before. Null when all is well. */
  add(event: Event): NotAdded | null {
    if (this.#isDeleted(event)) return 'deleted';
    const address = addressOf(event);
    const held = this.events.get(address);
    if (held?.id === event.id) return 'known';
    if (held && compareEvents(event, held) > 0) return 'outdated';
    this.#journal?.append(event);
    this.events.set(address, event);
    if (event.kind === DELETION) this.#delete(event);
    return null;
  }

  /** What matches any of the filters, newest first. For each of them there are no more than `most`. */
  find(filters: readonly Filter[], most = Number.POSITIVE_INFINITY): Event[] {
    const now = this.#now();
    const live = [...this.events.values()].filter((event) => !hasExpired(event, now));
    const found = filters.flatMap((filter) =>
      sortEvents(live.filter((event) => matches(filter, event))).slice(0, Math.min(most, filter.limit ?? most)),
    );
    return sortEvents([...new Set(found)]);
  }

  close(): void {
    this.#journal?.close();
  }

  /** A deletion speaks for the author's own events only, also for those that arrive later. */
  #delete({ pubkey, created_at, tags }: Event): void {
    for (const [name, value = ''] of tags) {
      if (name === 'e') this.#deletedIds.add(`${pubkey}:${value}`);
      if (name === 'a' && value.split(':')[1] === pubkey) {
        this.#deletedUntil.set(value, Math.max(created_at, this.#deletedUntil.get(value) ?? 0));
      }
    }
    for (const [address, event] of this.events) if (this.#isDeleted(event)) this.events.delete(address);
  }

  #isDeleted(event: Event): boolean {
    if (event.kind === DELETION) return false;
    if (this.#deletedIds.has(`${event.pubkey}:${event.id}`)) return true;
    return event.created_at <= (this.#deletedUntil.get(addressOf(event)) ?? -1);
  }
}

/** NIP-40; times are Unix seconds. */
export function hasExpired({ tags }: Event, now: number): boolean {
  return Number(tags.find(([name]) => name === 'expiration')?.[1]) <= now;
}

export function matches(filter: Filter, event: Event): boolean {
  const words = filter.search?.toLowerCase() ?? '';
  return matchFilter(filter, event) && event.content.toLowerCase().includes(words);
}

function addressOf({ id, kind, pubkey, tags }: Event): string {
  if (isReplaceableKind(kind)) return `${kind}:${pubkey}:`;
  if (isAddressableKind(kind)) return `${kind}:${pubkey}:${tags.find(([name]) => name === 'd')?.[1] ?? ''}`;
  return id;
}
