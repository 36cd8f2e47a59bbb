import { DeliveryEvidence, type PublishEvidence } from './delivery-evidence.ts';
import { type Filter, isEphemeralKind, type NostrEvent } from './event.ts';
import { type GuardedNeeds, publishOnCarrier } from './guarded-publication.ts';
import { askOnce, type OneTimeNeeds } from './one-time-request.ts';
import type { PoolWork } from './pool-work.ts';
import { RelayFailure } from './relay-client.ts';
import type { RelayLink } from './relay-link.ts';
import { NoRelayReachedError, nobodyTook, type Publication, publishToRelays } from './relay-publisher.ts';
import { PAUSED } from './relay-texts.ts';
import type { RelayDescription } from './transport.ts';

export type PoolPublisherNeeds = OneTimeNeeds & {
  /** Added to each request, for relays that answer no other. */
  readonly within?: Filter | undefined;
  readonly work: PoolWork;
  relays(): readonly RelayDescription[];
  /** The present connection to a relay. Undefined once the relay was removed or the pool closed. */
  link(url: string): RelayLink | undefined;
};

/** `held`: nothing was sent, because every relay asked for a pause, and the event would be outdated after it. */
export type Published = { readonly held: boolean };

const CONNECT_MS = 3_000;
const READ_BACK_MS = 8_000;

/** The part of a relay pool that publishes. */
export class PoolPublisher {
  readonly #needs: PoolPublisherNeeds;
  readonly #running = new Set<Omit<Publication, 'taken'>>();
  #evidence: DeliveryEvidence;

  constructor(needs: PoolPublisherNeeds) {
    this.#needs = needs;
    this.#evidence = this.#newEvidence();
  }

  /** Forgets what is known of deliveries, which belongs to one choice of relays. */
  forget(): void {
    this.#evidence.end();
    this.#evidence = this.#newEvidence();
  }

  get publishing(): boolean {
    return this.#running.size > 0;
  }

  /** Resolves when nothing is being published, or when the time limit has passed. */
  settled(timeoutMs: number): Promise<void> {
    return new Promise((resolve) => {
      const stopWaiting = this.#needs.clock.later(resolve, timeoutMs);
      void this.join().then(() => {
        stopWaiting();
        resolve();
      });
    });
  }

  async join(): Promise<void> {
    while (this.publishing) await Promise.all([...this.#running].map(({ over }) => over));
  }

  /** Resolves when the first relay accepts the event. The others are still tried. */
  async publish(event: NostrEvent): Promise<Published> {
    const writable = this.#writable();
    try {
      return await this.#publish(event, writable);
    } catch (error) {
      const isKept = error instanceof NoRelayReachedError && !isEphemeralKind(event.kind);
      for (const url of isKept ? writable : []) this.#needs.link(url)?.backoff.messageWaits(url, event.id);
      throw error;
    }
  }

  async #publish(event: NostrEvent, writable: readonly string[]): Promise<Published> {
    const { clock, link } = this.#needs;
    if (writable.length === 0) throw new Error('no writable relay is configured');
    const held = writable.filter((url) => link(url)?.backoff.writeHeld(url));
    for (const url of held) link(url)?.note({ lastError: PAUSED });
    if (held.length === writable.length) {
      if (isEphemeralKind(event.kind)) return { held: true };
      throw nobodyTook(
        held,
        held.map(() => new RelayFailure('held')),
      );
    }
    const open = writable.filter((url) => !held.includes(url));
    const onTaken = (url: string) => this.#evidence.acknowledged(url, event);
    const publication = publishToRelays(event, open, { clock, link, onTaken });
    this.#track(publication);
    await publication.taken;
    return { held: false };
  }

  /** One attempt at one relay, which leaves no record. */
  async publishQuietly(url: string, event: NostrEvent): Promise<void> {
    const link = this.#writable().includes(url) ? this.#needs.link(url) : undefined;
    if (!link) throw new Error('not a writable relay of this pool');
    if (link.backoff.writeHeld(url)) throw new RelayFailure('held');
    const client = link.client ?? (await link.reach(this.#needs.clock.steadyMs() + CONNECT_MS));
    await client.publish(event);
  }

  async publishGuarded(event: NostrEvent, needs: GuardedNeeds): Promise<void> {
    const carried = publishOnCarrier(event, needs, this.#needs.clock);
    this.#track({ id: event.id, pending: new Set(), over: carried.catch(() => {}) });
    for (const { url, lastPublishedAt, publishLatencyMs } of await carried) {
      if (lastPublishedAt === undefined) continue;
      this.#needs.link(url)?.note({ lastPublishedAt, publishLatencyMs, lastError: undefined });
      this.#evidence.acknowledged(url, event);
    }
    this.#evidence.unacknowledged(this.#writable(), event);
  }

  publishEvidence(id: string): PublishEvidence | null {
    const pending = [...this.#running].flatMap((each) => (each.id === id ? [...each.pending] : []));
    return this.#evidence.view(id, new Set(pending).size);
  }

  askBack(id: string): void {
    this.#evidence.askBack(id);
  }

  #track(publication: Omit<Publication, 'taken'>): void {
    this.#running.add(publication);
    void publication.over.then(() => this.#running.delete(publication));
  }

  #writable(): readonly string[] {
    return this.#needs
      .relays()
      .filter(({ write }) => write)
      .map(({ url }) => url);
  }

  #newEvidence(): DeliveryEvidence {
    const { clock, relays, link, work } = this.#needs;
    return new DeliveryEvidence({
      clock,
      readable: (url) => (relays().some((relay) => relay.url === url && relay.read) ? link(url) : undefined),
      holds: async ({ client, backoff, url }, id) => {
        if (!client || backoff.readHeld(url)) return null;
        const filters = [{ ...this.#needs.within, ids: [id] }];
        const ask = (signal: AbortSignal) =>
          askOnce(client, filters, READ_BACK_MS, this.#needs, { turns: backoff.turnsAt(url), urgency: 'past', signal });
        const answer = await work.run(ask).catch(() => null);
        return answer?.end === 'complete' ? answer.events.length > 0 : null;
      },
    });
  }
}
