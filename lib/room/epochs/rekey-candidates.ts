import type { NostrEvent } from '../../nostr/event.ts';

const MAX_FOLLOWER_CANDIDATES = 256;
const MAX_FOLLOWER_BYTES = 8 * 1024 * 1024;

/** Rekeys that may still be needed. Their number is limited, because a broken authority could send any number. */
export class RekeyCandidates {
  readonly #events = new Map<string, NostrEvent>();
  #size = 0;

  constructor(events: Iterable<NostrEvent> = []) {
    for (const event of events) this.hold(event);
  }

  has({ id }: NostrEvent): boolean {
    return this.#events.has(id);
  }

  /** Returns false when there is no room left. */
  hold(event: NostrEvent): boolean {
    const size = this.#size + sizeOf(event);
    if (this.#events.size === MAX_FOLLOWER_CANDIDATES || size > MAX_FOLLOWER_BYTES) return false;
    this.#events.set(event.id, event);
    this.#size = size;
    return true;
  }

  /** Sorted by id, the lowest first. */
  all(): readonly NostrEvent[] {
    return [...this.#events.values()].sort((a, b) => (a.id < b.id ? -1 : 1));
  }
}

const sizeOf = ({ id, pubkey, tags, content, sig }: NostrEvent): number =>
  [id, pubkey, content, sig, ...tags.flat()].reduce((size, text) => size + text.length, 0);
