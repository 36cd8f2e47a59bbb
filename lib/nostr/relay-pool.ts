import type { Filter, NostrEvent } from './event.ts';
import { boundedEventVerifier } from './event-verifier.ts';
import { PoolSubscription } from './pool-subscription.ts';
import { RelayLink, type RelayNeeds, type RelayState } from './relay-link.ts';
import { publishToRelays } from './relay-publisher.ts';
import { checkRelayList } from './relay-url.ts';
import { createSlices } from './slices.ts';
import type { RelayDescription, Transport } from './transport.ts';

export type RelayHealth = RelayDescription & { readonly state: RelayState | 'closed' };

/**
 * A set of relays as one place to write to and to read from. Subscriptions outlive connections: what was missed is asked for
 * again, and nothing is handed on twice.
 */
export class RelayPool implements Transport {
  readonly #needs: RelayNeeds;
  readonly #verify = boundedEventVerifier();
  readonly #inSlices: (work: () => void) => void;
  readonly #subscriptions = new Set<PoolSubscription>();
  readonly #listeners = new Set<() => void>();
  readonly #publishing = new Set<Promise<unknown>>();
  #relays: readonly RelayDescription[];
  #links = new Map<string, RelayLink>();
  #wasConnected = false;
  #closed = false;

  /** Addresses, or entries that say what each relay is for. Throws what is wrong with the list. */
  constructor(relays: readonly unknown[], needs: RelayNeeds) {
    this.#needs = needs;
    this.#inSlices = createSlices(needs.clock);
    this.#relays = checkRelayList(relays);
    this.#openLinks();
  }

  get closed(): boolean {
    return this.#closed;
  }

  /** Whether any relay is connected now. */
  get connected(): boolean {
    return [...this.#links.values()].some(({ state }) => state === 'connected');
  }

  /** Told when `connected` changes. */
  onConnection(listener: () => void): () => void {
    const own = () => listener(); // two callers may hand in the same function, and one of them leaves first
    this.#listeners.add(own);
    return () => void this.#listeners.delete(own);
  }

  describe(): readonly RelayDescription[] {
    return this.#relays;
  }

  health(): readonly RelayHealth[] {
    return this.#relays.map((relay) => ({
      ...relay,
      state: this.#closed ? 'closed' : (this.#links.get(relay.url)?.state ?? 'idle'),
    }));
  }

  /** Drops every connection and goes on with the new list: subscriptions ask again, publications under way try again. */
  setRelays(relays: readonly unknown[]): void {
    this.#mustBeOpen();
    this.#relays = checkRelayList(relays);
    for (const subscription of this.#subscriptions) subscription.pause();
    this.#closeLinks();
    this.#openLinks();
    for (const subscription of this.#subscriptions) this.#start(subscription);
    this.#tellConnection();
  }

  /** For a network that changed under the sockets. */
  reconnect(): void {
    this.setRelays(this.#relays);
  }

  async publish(event: NostrEvent): Promise<void> {
    this.#mustBeOpen();
    const writable = this.#relays.filter(({ write }) => write).map(({ url }) => url);
    if (writable.length === 0) throw new Error('no writable relay is configured');
    const { taken, over } = publishToRelays(event, writable, {
      clock: this.#needs.clock,
      link: (url) => this.#links.get(url),
    });
    this.#publishing.add(over);
    void over.then(() => this.#publishing.delete(over));
    await taken;
  }

  /** Resolves when what is being published has reached every relay that can be reached; half a minute at most. */
  async settled(): Promise<void> {
    await Promise.all(this.#publishing);
  }

  subscribe(
    filters: readonly Filter[],
    onEvent: (event: NostrEvent, source: string) => void,
    onStoredEnd?: () => void,
  ): () => void {
    this.#mustBeOpen();
    const { clock, random } = this.#needs;
    const [verify, inSlices] = [this.#verify, this.#inSlices];
    const subscription = new PoolSubscription({ clock, random, filters, verify, inSlices, onEvent, onStoredEnd });
    this.#subscriptions.add(subscription);
    this.#start(subscription);
    return () => {
      this.#subscriptions.delete(subscription);
      subscription.end();
    };
  }

  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    for (const subscription of this.#subscriptions) subscription.end();
    this.#subscriptions.clear();
    this.#closeLinks();
    this.#tellConnection();
    this.#listeners.clear();
  }

  #start(subscription: PoolSubscription): void {
    const readable = this.#relays.filter(({ read }) => read).map(({ url }) => url);
    subscription.start(readable);
    for (const url of readable) {
      const link = this.#links.get(url);
      if (link?.client) subscription.ask(url, link.client);
      else link?.connect();
    }
  }

  #openLinks(): void {
    for (const { url, read } of this.#relays) {
      const link = new RelayLink({
        ...this.#needs,
        url,
        wanted: () => read && this.#subscriptions.size > 0,
        onChange: ({ client }) => {
          if (client) for (const subscription of this.#subscriptions) subscription.ask(url, client);
          this.#tellConnection();
        },
      });
      this.#links.set(url, link);
    }
  }

  #closeLinks(): void {
    const links = [...this.#links.values()];
    this.#links.clear(); // first: what a closing link ends must not find it again
    for (const link of links) link.close();
  }

  #tellConnection(): void {
    if (this.connected === this.#wasConnected) return;
    this.#wasConnected = this.connected;
    for (const listener of this.#listeners) listener();
  }

  #mustBeOpen(): void {
    if (this.#closed) throw new Error('pool is closed');
  }
}
