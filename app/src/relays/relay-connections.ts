import { doubtClock } from '../../../lib/nostr/clock-doubt.ts';
import { RelayBackoff } from '../../../lib/nostr/relay-backoff.ts';
import type { OpenSocket } from '../../../lib/nostr/relay-client.ts';
import type { RelayHealth } from '../../../lib/nostr/relay-health.ts';
import type { RelayNeeds } from '../../../lib/nostr/relay-link.ts';
import { RelayPool } from '../../../lib/nostr/relay-pool.ts';
import type { Urgency } from '../../../lib/nostr/relay-turns.ts';
import { cleanRelayUrls } from '../../../lib/nostr/relay-url.ts';
import { SocketMultiplexer } from '../../../lib/nostr/shared-sockets.ts';
import { guardSends } from '../../../lib/nostr/socket-wrappers.ts';
import type { RelayDescription } from '../../../lib/nostr/transport.ts';
import type { DeviceStore } from '../records/stores.ts';
import { CircleMarks } from './circle-marks.ts';
import { IdentityGrants } from './identity-grants.ts';
import { mergeHealth } from './merged-health.ts';
import { guardPool, type PoolView } from './pool-view.ts';
import { createProbeRounds, probeRegularly } from './probing.ts';
import { RelayChoices, type RelayHint, type RelayScope } from './relay-choices.ts';

/** Whether the account may use public relays at all. */
export type PublicNetwork = {
  /** Raised with each change. */
  readonly generation: number;
  /** Refuses, or gives a view that ends with the permission. `isCurrent` tells whether it still holds. */
  publicTransport(open: (isCurrent: () => boolean) => PoolView): PoolView;
  /** Told of each change, after which nothing that was permitted before still is. */
  listen(listener: () => void): () => void;
};

export type RelayConnectionsNeeds = Omit<RelayNeeds, 'onVerdict'> & {
  /** The id of the room on screen. */
  shownRoom?(): string | null;
  /** Told when relays begin to doubt this computer's clock, and when they no longer do. */
  clockDoubted?(isWrong: boolean): void;
  /** Whether the person sees the page. Absent: always. */
  isVisible?(): boolean;
  /** Whether the relay has proved to be a box of the person's circle. */
  isVerifiedBox?(url: string): boolean;
  readonly network?: PublicNetwork;
  /**
   * Gives a room, or a search for its invitation, a way of its own, or what `open` gives. Once `end` returns, nothing more leaves for it
   * over public relays, not even what was published before.
   */
  routeRoom?(id: string, open: () => PoolView, end: () => void): PoolView;
};

type SharedPool = {
  readonly pool: RelayPool;
  readonly scope: RelayScope;
  readonly hints: readonly RelayHint[];
  holders: number;
};

/** Rooms, and the way into them. Many may be open at a time, most of them on the same relays. */
const ROOM_SCOPE = /^(room|lookup|link)(?::([0-9a-f]{64}))?$/;

/** Hands out connections to relays. There is one for the page. */
export class RelayConnections {
  /** Which relays are for what. Open connections follow its changes. */
  readonly choices: RelayChoices;
  readonly circle: CircleMarks;
  /** Which relays may know who the person is. */
  readonly grants: IdentityGrants;
  /** What is known of relays that fail, or asked for a pause. One memory for all: they are spared by every pool. */
  readonly backoff: RelayBackoff;
  readonly #needs: RelayConnectionsNeeds & RelayNeeds;
  readonly #sharedSockets: SocketMultiplexer;
  readonly #pools = new Map<string, SharedPool>();
  #stopProbing: (() => void) | null = null;

  /** Asks every pool whether its connections still live: for a page that was hidden, or a network that was gone. */
  readonly probeAll: () => Promise<void>;

  constructor(store: DeviceStore, builtIn: readonly string[], needs: RelayConnectionsNeeds) {
    const onVerdict = doubtClock(needs.clock, (isWrong) => needs.clockDoubted?.(isWrong));
    this.backoff = needs.backoff ?? new RelayBackoff(needs.clock);
    this.#needs = { ...needs, backoff: this.backoff, onVerdict };
    this.choices = new RelayChoices(store, builtIn, (scope) => this.#applyChoices(scope));
    this.circle = new CircleMarks(store, (url) => needs.isVerifiedBox?.(url) === true);
    this.grants = new IdentityGrants({ choices: this.choices, onChange: (scope) => this.#applyGrants(scope) });
    this.#sharedSockets = new SocketMultiplexer(this.#needs);
    // before all listeners that may open something anew: they need this object for it
    needs.network?.listen(() => this.#closeAll());
    this.probeAll = createProbeRounds(this.#probeNeeds(), () => this.#probe([...this.#pools.values()]));
  }

  /** The relays that a pool of this scope uses. Throws what is wrong with the hints. */
  configuration(scope: RelayScope, hints: readonly RelayHint[] = []): readonly RelayDescription[] {
    return this.choices
      .effective(scope, hints)
      .map((relay) => ({ ...relay, ...(this.circle.has(relay.url) && { circle: true }) }));
  }

  /** Callers with the same scope and hints share one pool. Each caller closes its view again. */
  pool(scope: RelayScope, hints: readonly RelayHint[] = []): PoolView {
    const { network, routeRoom } = this.#needs;
    const open = () =>
      network
        ? network.publicTransport((isCurrent) => this.#openView(scope, hints, isCurrent))
        : this.#openView(scope, hints);
    const [, , id] = ROOM_SCOPE.exec(scope) ?? [];
    return id && routeRoom ? routeRoom(id, open, () => this.#end(scope)) : open();
  }

  /** Resolves when what was published for the scope has reached every relay that can be reached, or is given up. */
  async settled(scope: RelayScope): Promise<void> {
    await Promise.all(this.#poolsOf(scope).map(({ pool }) => pool.settled()));
  }

  /** Connects anew, when a caller gives up on connections, or the network has changed under all of them. */
  reconnect(scope?: RelayScope): void {
    if (scope === undefined) this.#sharedSockets.closeAll();
    for (const { pool } of this.#poolsOf(scope)) pool.reconnect();
  }

  /** How each relay of the scope does, over all its connections. */
  health(scope: RelayScope, hints: readonly RelayHint[] = []): readonly RelayHealth[] {
    const reports = this.#poolsOf(scope).flatMap(({ pool }) => pool.health());
    return this.configuration(scope, hints).map((relay) =>
      mergeHealth(
        relay,
        reports.filter(({ url }) => url === relay.url),
        this.grants.get(scope, relay.url) === null,
      ),
    );
  }

  /** The relays to which anything but one scope is connected. */
  connected(but?: RelayScope): ReadonlySet<string> {
    const others = this.#poolsOf().filter((each) => each.scope !== but);
    const relays = others.flatMap(({ pool }) => pool.health());
    return new Set(relays.filter(({ state }) => state === 'connected').map(({ url }) => url));
  }

  /** All pools without a scope. */
  #poolsOf(scope?: RelayScope): readonly SharedPool[] {
    return [...this.#pools.values()].filter((each) => scope === undefined || each.scope === scope);
  }

  #openView(scope: RelayScope, hints: readonly RelayHint[], isCurrent?: () => boolean): PoolView {
    const generation = isCurrent ? this.#needs.network?.generation : undefined;
    const key = JSON.stringify([scope, hints.map(normalHint), generation]);
    const shared = this.#pools.get(key) ?? this.#openPool(scope, hints, isCurrent);
    this.#pools.set(key, shared);
    shared.holders += 1;
    return guardPool(shared.pool, () => {
      shared.holders -= 1;
      void this.#closeUnused(key, shared);
    });
  }

  #openPool(scope: RelayScope, hints: readonly RelayHint[], isCurrent?: () => boolean): SharedPool {
    const guarded = (openSocket: OpenSocket) => (isCurrent ? guardSends(openSocket, isCurrent) : openSocket);
    const shared = this.#sharedSockets;
    const relays = this.choices.effective(scope, hints);
    const pool = new RelayPool(relays, {
      ...this.#needs,
      openSocket: guarded(this.#needs.openSocket),
      urgency: () => this.#urgency(scope),
      isCircle: (url) => this.circle.has(url),
      authentication: this.grants.entries(scope, relays),
      ...(ROOM_SCOPE.test(scope) && {
        sharedSockets: {
          openSocket: guarded(shared.openSocket),
          lastHeard: (url) => shared.lastHeard(url),
          condemnQuiet: (url, sinceMs) => shared.condemnQuiet(url, sinceMs),
        },
      }),
    });
    this.#stopProbing ??= probeRegularly(this.#probeNeeds(), () => {
      void this.#probe([...this.#pools.values()].filter((each) => !each.pool.publishing));
    });
    return { pool, scope, hints, holders: 0 };
  }

  /** Who looks for a way into a room waits for it. */
  #urgency(scope: RelayScope): Urgency {
    const [, kind, id] = ROOM_SCOPE.exec(scope) ?? [];
    if (!kind) return 'room';
    if (kind !== 'room') return 'awaited';
    return id !== undefined && id === this.#needs.shownRoom?.() ? 'shown' : 'room';
  }

  /** Finds connections that are dead without knowing it. What it found stands in the pools' health. */
  async #probe(pools: readonly SharedPool[]): Promise<void> {
    this.#sharedSockets.probe();
    await Promise.allSettled(pools.map(({ pool }) => pool.probe()));
  }

  /** What was published through a closed view still goes out to the slower relays. */
  async #closeUnused(key: string, shared: SharedPool): Promise<void> {
    await shared.pool.settled();
    if (shared.holders > 0) return;
    if (this.#pools.get(key) === shared) this.#pools.delete(key);
    shared.pool.close();
    if (this.#pools.size > 0) return;
    this.#stopProbing?.();
    this.#stopProbing = null;
  }

  #end(scope: RelayScope): void {
    for (const [key, shared] of this.#pools) {
      if (shared.scope !== scope) continue;
      this.#pools.delete(key);
      shared.pool.close();
    }
  }

  /** Closes all connections, also those with messages that are still on their way through closed views. */
  #closeAll(): void {
    for (const { pool } of this.#pools.values()) pool.close();
    this.#pools.clear();
    this.#sharedSockets.closeAll();
  }

  /** A pool whose relays stay the same keeps its connections. */
  #applyChoices(changed?: RelayScope): void {
    // a relay that is no longer chosen has to be allowed anew when it comes back
    if (changed === undefined) this.grants.prune();
    // only those that the change can concern: each of them reads the sealed choices anew
    for (const { pool, scope, hints } of this.#poolsOf(changed)) {
      const relays = this.choices.effective(scope, hints);
      if (JSON.stringify(relays) !== JSON.stringify(pool.describe().map(plain))) pool.setRelays(relays);
    }
  }

  #applyGrants(changed?: RelayScope): void {
    for (const { pool, scope } of this.#poolsOf(changed)) {
      const entries = this.grants.entries(scope, pool.describe());
      if (entries.length > 0) pool.setAuthentication(entries);
    }
  }

  #probeNeeds() {
    const { clock, random, isVisible = () => true } = this.#needs;
    return { clock, random, isVisible };
  }
}

const plain = ({ url, read, write }: RelayDescription): RelayDescription => ({ url, read, write });

/** Different spellings of the same hints ask for the same pool. */
const normalHint = (hint: RelayHint): unknown => {
  const { url, read, write } = typeof hint === 'string' ? { url: hint, read: true, write: true } : hint;
  return [cleanRelayUrls([url])[0] ?? url, read, write];
};
