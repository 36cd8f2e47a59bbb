import { randomBytes, toHex } from '../crypto/bytes.ts';
import { createListeners } from '../flow/listeners.ts';
import type { PublishEvidence } from './delivery-evidence.ts';
import type { Filter, NostrEvent } from './event.ts';
import { boundedEventVerifier } from './event-verifier.ts';
import type { GuardedNeeds } from './guarded-publication.ts';
import { askOnce, type OneTimeNeeds, type OneTimeOptions, type Sent } from './one-time-request.ts';
import { barWithdrawn, checkWaits, createLinks, type PoolLinks } from './pool-links.ts';
import { inProfile, type RelayPoolNeeds } from './pool-needs.ts';
import { PoolPublisher, type Published } from './pool-publisher.ts';
import { checkHistory, PoolSubscription, type PoolSubscriptionTerms } from './pool-subscription.ts';
import { PoolWork } from './pool-work.ts';
import { RelayBackoff } from './relay-backoff.ts';
import { type RelayHealth, relayHealth } from './relay-health.ts';
import { type RelayAuthenticationEntry, type RelayIdentities, readIdentities } from './relay-identities.ts';
import type { RelayLink } from './relay-link.ts';
import { checkRelayList, normalizeRelayUrlOrText } from './relay-url.ts';
import { createSlices } from './slices.ts';
import { guardSends } from './socket-wrappers.ts';
import type { OnStoredEnd, RelayDescription, Transport } from './transport.ts';

export type GuardedOptions = Partial<Pick<GuardedNeeds, 'allRelays'>> & {
  /** The identities for this publication alone. Relays that are not named get the pool's own. */
  readonly authentication?: readonly RelayAuthenticationEntry[];
  readonly authenticationTimeoutMs?: number;
};

export type QueryResult = {
  readonly events: readonly NostrEvent[];
  /** Whether the relay sent all its events within the time limit. */
  readonly complete: boolean;
  /** Present when some of the events failed the check. */
  readonly sent?: Sent;
};

const PROBE_QUIET_MS = 30_000;
const PROBE_MS = 3_000;
const QUERY_MS = 8_000;
const SETTLE_MS = 20_000;

/**
 * Publishes to a set of relays and reads from them as if they were one. Subscriptions survive lost connections: missed events
 * are requested again, and each event is delivered once.
 */
export class RelayPool implements Transport {
  readonly #needs: RelayPoolNeeds & { readonly backoff: RelayBackoff };
  readonly #oneTime: OneTimeNeeds;
  readonly #work: PoolWork;
  readonly #publisher: PoolPublisher;
  readonly #subscriptions = new Set<PoolSubscription>();
  readonly #connection = createListeners('relay pool');
  #relays: readonly RelayDescription[];
  #identities: RelayIdentities;
  /** Each new set of connections gets a new map. */
  #links: PoolLinks = new Map();
  #wasConnected = false;
  #closed = false;

  /** Accepts addresses, or entries that say what each relay is for. Throws the sentence that says what is wrong with the list. */
  constructor(relays: readonly unknown[], needs: RelayPoolNeeds) {
    const { clock, backoff = new RelayBackoff(clock), authentication = [], checksAhead, verify, ownBackground } = needs;
    this.#work = new PoolWork(ownBackground);
    this.#needs = { ...inProfile(needs), backoff };
    this.#oneTime = {
      clock,
      verify: verify ?? boundedEventVerifier(undefined, checksAhead?.check),
      checksAhead,
      inSlices: createSlices(clock),
    };
    this.#publisher = new PoolPublisher({
      ...this.#oneTime,
      within: needs.within,
      work: this.#work,
      relays: () => this.#relays,
      link: (url) => (this.suspended ? undefined : this.#links.get(url)),
    });
    this.#relays = checkRelayList(relays, this.#needs.isSafeUrl);
    if (needs.profile === 'tor' && authentication.length > 0) {
      throw new Error('Tor-only mode does not use relay authentication; start with a fresh local persona');
    }
    checkWaits(needs.reconnectJitterMs, needs.probeQuietMs, needs.authenticationTimeoutMs);
    this.#identities = readIdentities(authentication, this.#urls());
    this.#openLinks();
  }

  get closed(): boolean {
    return this.#closed;
  }

  get suspended(): boolean {
    return !this.#closed && this.#work.isHalted;
  }

  /** Whether a relay is connected now. */
  get connected(): boolean {
    return [...this.#links.values()].some(({ state }) => state === 'connected');
  }

  /** The listener is called when `connected` changes. */
  onConnection(listener: () => void): () => void {
    return this.#connection.add(listener);
  }

  /**
   * The listener is called when a relay that had asked for a pause accepts events again. Waiting events are best sent during
   * the call.
   */
  onWritable(listener: () => void): () => void {
    return this.#needs.backoff.onWritable((url) => this.#links.has(url) && listener());
  }

  describe(): readonly RelayDescription[] {
    const { isCircle } = this.#needs;
    if (!isCircle) return this.#relays;
    return this.#relays.map(({ url, read, write }) => ({ url, read, write, ...(isCircle(url) && { circle: true }) }));
  }

  health(): readonly RelayHealth[] {
    return this.describe().map((relay) => {
      const answers = [...this.#subscriptions].map((subscription) => subscription.evidence(relay.url));
      return relayHealth(relay, this.#links.get(relay.url), this.#identities.get(relay.url), answers);
    });
  }

  /**
   * Drops every connection and continues with the new list: subscriptions are requested again, and running publications are
   * tried again.
   */
  setRelays(relays: readonly unknown[]): void {
    this.#mustBeOpen();
    this.#relays = checkRelayList(relays, this.#needs.isSafeUrl);
    const urls = this.#urls();
    this.#identities = new Map([...this.#identities].filter(([url]) => urls.includes(url)));
    for (const subscription of this.#subscriptions) subscription.pause();
    this.#closeLinks();
    this.#publisher.forget();
    this.#openLinks();
    for (const subscription of this.#subscriptions) {
      subscription.start(this.#readable());
      this.#ask(subscription);
    }
    this.#tellConnection();
  }

  /** Replaces all connections, after the network has changed. */
  reconnect(): void {
    this.#mustBeOpen();
    for (const url of this.#urls()) this.#needs.backoff.forgetFailures(url);
    this.setRelays(this.#relays);
  }

  /** Sets at which relays the pool authenticates, and with which identity. A relay that is left out loses its permission. */
  setAuthentication(entries: readonly RelayAuthenticationEntry[]): void {
    this.#mustBeOpen();
    if (this.#needs.profile === 'tor' && entries.length > 0) {
      throw new Error('Tor-only mode does not use relay authentication');
    }
    const identities = readIdentities(entries, this.#urls());
    const withdrawn = [...this.#identities.keys()].map((url) => [url, null] as const);
    this.#identities = new Map([...withdrawn, ...identities]);
    this.setRelays(this.#relays);
  }

  /**
   * Asks each relay that has been quiet for a while whether it is still there, and replaces dead connections. A single pool
   * does not probe shared connections.
   */
  async probe(timeoutMs = PROBE_MS): Promise<void> {
    if (this.#work.isHalted) return;
    const { clock, probeQuietMs = PROBE_QUIET_MS } = this.#needs;
    const quietSince = clock.steadyMs() - probeQuietMs;
    const quiet = [...this.#links.values()].filter((link) => !link.shared && link.heardAt <= quietSince);
    // halted work has nothing to report
    await Promise.allSettled(quiet.map((link) => this.#work.run((halted) => this.#probe(link, timeoutMs, halted))));
  }

  /** Requests the events that one relay holds. The answer is marked as incomplete when it is late or partial. */
  async query(
    url: string,
    filters: readonly Filter[],
    timeoutMs = QUERY_MS,
    mostEvents?: number,
    { isPatient, signal }: Pick<OneTimeOptions, 'isPatient' | 'signal'> = {},
  ): Promise<QueryResult> {
    if (mostEvents !== undefined && !(Number.isSafeInteger(mostEvents) && mostEvents >= 1)) {
      throw new Error('invalid query event limit');
    }
    this.#mustBeOpen();
    const key = normalizeRelayUrlOrText(url);
    const link = this.#relays.some((relay) => relay.url === key && relay.read) && this.#links.get(key);
    if (!link) throw new Error('not a readable relay of this pool');
    const nothing = { events: [], complete: false };
    if (link.backoff.readHeld(key)) return nothing;
    return this.#work.run(async (halted) => {
      const until = this.#needs.clock.steadyMs() + timeoutMs;
      const client = link.client ?? (await link.reach(until).catch(() => null));
      if (!client) return nothing;
      const left = isPatient ? timeoutMs : until - this.#needs.clock.steadyMs();
      const turns = link.backoff.turnsAt(key);
      const options = { mostEvents, turns, isPatient, signal: signal ? AbortSignal.any([signal, halted]) : halted };
      const { events, end, sent } = await askOnce(client, filters, left, this.#oneTime, options);
      return { events, complete: end === 'complete', ...(sent && { sent }) };
    });
  }

  subscribe(
    filters: readonly Filter[],
    onEvent: (event: NostrEvent, source: string, isStored: boolean) => void,
    onStoredEnd?: OnStoredEnd,
    { urgency, history, wants, onMostAnswered, newSince, onGap, onLine }: PoolSubscriptionTerms = {},
  ): () => void {
    this.#mustBeOpen();
    if (history) checkHistory(history);
    const subscription = new PoolSubscription({
      ...this.#oneTime,
      filters,
      onEvent,
      onStoredEnd,
      wants,
      onMostAnswered,
      newSince,
      onGap,
      onLine,
      urgency: () => urgency ?? this.#needs.urgency?.() ?? 'room',
      random: this.#needs.random,
      hasIdentity: (url) => !!this.#identities.get(url),
      awayFrom: (url, askedAt) => this.#links.get(url)?.awayFrom(askedAt) ?? 0,
    });
    this.#subscriptions.add(subscription);
    subscription.start(this.#readable(), history);
    this.#ask(subscription);
    return () => {
      this.#subscriptions.delete(subscription);
      subscription.end();
    };
  }

  /** Resolves when the first relay accepts the event. The others are still tried. */
  async publish(event: NostrEvent): Promise<Published> {
    this.#mustBeOpen();
    return this.#work.run(() => this.#publisher.publish(event));
  }

  /** One attempt at one relay, which leaves no record. */
  async publishQuietly(url: string, event: NostrEvent): Promise<void> {
    this.#mustBeOpen();
    await this.#work.run(() => this.#publisher.publishQuietly(normalizeRelayUrlOrText(url), event));
  }

  /**
   * Publishes over separate connections that end as soon as `authorised` returns false. An event that has not left by then is
   * never sent.
   */
  async publishGuarded(event: NostrEvent, authorised: () => boolean, options: GuardedOptions = {}): Promise<void> {
    const links = this.#links;
    const current = () => !this.#work.isHalted && this.#links === links && allows(authorised);
    const openCarrier = () => this.#carrier(current, options);
    await this.#publisher.publishGuarded(event, { current, openCarrier, allRelays: options.allRelays ?? false });
  }

  /** What is known about an event at each relay. Null when nothing is known. */
  publishEvidence(id: string): PublishEvidence | null {
    return this.#publisher.publishEvidence(id);
  }

  /** Asks the relays at once whether they hold the event. `publishEvidence` then has the answers. */
  askBack(id: string): void {
    if (!this.#work.isHalted) this.#publisher.askBack(id);
  }

  get publishing(): boolean {
    return this.#publisher.publishing;
  }

  /** Resolves when each publication has reached every relay that can be reached, or when the time limit has passed. */
  settled(timeoutMs = SETTLE_MS): Promise<void> {
    return this.#publisher.settled(timeoutMs);
  }

  /** Pauses the pool until `resume`: it dials no relay and sends nothing. Subscriptions remain, and running work ends soon. */
  suspend(): void {
    if (this.#work.isHalted) return;
    this.#work.halt();
    for (const subscription of this.#subscriptions) subscription.pause();
    for (const link of this.#links.values()) link.halt();
  }

  /** Continues over new connections. Throws while work from before the pause is still running: `joinBackground` waits for it. */
  resume(): void {
    if (!this.suspended || this.#work.isRunning || this.publishing) {
      throw new Error('pool has not drained for resume');
    }
    const before = this.#links;
    this.#closeLinks();
    this.#work.goOn();
    this.#openLinks();
    for (const [url, link] of this.#links) link.note({ ...before.get(url)?.record, ...link.record });
    for (const subscription of this.#subscriptions) {
      subscription.goOn(this.#readable());
      this.#ask(subscription);
    }
    this.#tellConnection();
  }

  /** Resolves when no work is running any more. */
  async joinBackground(): Promise<void> {
    while (this.#work.isRunning || this.publishing) await Promise.all([this.#work.join(), this.#publisher.join()]);
  }

  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    this.#work.halt();
    for (const subscription of this.#subscriptions) subscription.end();
    this.#subscriptions.clear();
    this.#closeLinks();
    this.#publisher.forget();
    this.#tellConnection();
    this.#connection.clear();
  }

  #urls(): readonly string[] {
    return this.#relays.map(({ url }) => url);
  }

  #readable(): readonly string[] {
    return this.#relays.filter(({ read }) => read).map(({ url }) => url);
  }

  #ask(subscription: PoolSubscription): void {
    for (const url of this.#readable()) {
      const link = this.#links.get(url);
      if (link?.client) subscription.ask(link);
      else link?.connect();
    }
  }

  #openLinks(): void {
    this.#links = createLinks(this.#relays, this.#identities, {
      ...this.#needs,
      ownDials: this.#needs.ownBackground && this.#work,
      wanted: (url) => !this.#work.isHalted && [...this.#subscriptions].some((each) => each.wants(url)),
      onChange: (link) => {
        if (link.client && !this.#work.isHalted) for (const subscription of this.#subscriptions) subscription.ask(link);
        this.#tellConnection();
      },
    });
    barWithdrawn(this.#links, this.#identities);
  }

  #closeLinks(): void {
    const links = [...this.#links.values()];
    this.#links = new Map(); // this comes first, so that work that a closing link ends does not find the link again
    for (const link of links) link.close();
  }

  async #probe(link: RelayLink, timeoutMs: number, signal: AbortSignal): Promise<void> {
    const { client, backoff, url } = link;
    if (!client || backoff.readHeld(url)) return;
    const startedAt = this.#needs.clock.steadyMs();
    const noEvent = { ids: [toHex(randomBytes(32))], limit: 1 };
    const { end } = await askOnce(client, [noEvent], timeoutMs, this.#oneTime, { signal });
    if (signal.aborted || end !== 'silent' || !link.silentSince(startedAt)) return;
    backoff.failed(url);
    link.endSilent(startedAt);
  }

  /** Another pool for the same relays, whose sockets send only while `current` returns true. */
  #carrier(current: () => boolean, { authentication = [], authenticationTimeoutMs }: GuardedOptions): RelayPool {
    const { sharedSockets, ...needs } = this.#needs;
    const named = authentication.map(({ url }) => normalizeRelayUrlOrText(url));
    const own = [...this.#identities]
      .filter(([url]) => !named.includes(url))
      .map(([url, identity]) => ({ url, identity, ...(identity?.node && { node: identity.node }) }));
    return new RelayPool(this.#relays, {
      ...needs,
      openSocket: guardSends(needs.openSocket, current),
      authentication: [...own, ...authentication],
      ...(authenticationTimeoutMs && { authenticationTimeoutMs }),
    });
  }

  #tellConnection(): void {
    if (this.connected === this.#wasConnected) return;
    this.#wasConnected = this.connected;
    this.#connection.tell();
  }

  #mustBeOpen(): void {
    if (this.#closed) throw new Error('pool is closed');
    if (this.suspended) throw new Error('pool is suspended');
  }
}

/** A check that fails gives no permission. */
function allows(authorised: () => boolean): boolean {
  try {
    return authorised();
  } catch {
    return false;
  }
}
