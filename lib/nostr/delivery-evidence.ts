import type { Clock } from '../flow/clock.ts';
import type { NostrEvent } from './event.ts';
import type { RelayLink } from './relay-link.ts';

/** What is known about one event at one relay. */
export type RelayEvidence = {
  readonly url: string;
  /** Whether this pool reads from the relay, so that it can ask for the event. */
  readonly readable: boolean;
  /** Whether the relay returned the event when it was asked for it. */
  readonly found?: boolean;
  readonly acked: boolean;
  /** When the relay acknowledged the event, in milliseconds since 1970. 0 when it did not. */
  readonly at: number;
  /** Whether the relay has returned events of this kind before. */
  readonly keeps: boolean;
  /** Whether the relay acknowledged an event of this kind and did not return it. */
  readonly lost: boolean;
};

export type PublishEvidence = {
  readonly kind: number;
  /** The number of relays that are still being tried. */
  readonly pending: number;
  readonly relays: readonly RelayEvidence[];
};

export type EvidenceNeeds = {
  readonly clock: Clock;
  /** The connection to a relay. Undefined when this pool does not read from it. */
  readable(url: string): RelayLink | undefined;
  /** Whether the relay holds the event. Null when it does not say. */
  holds(link: RelayLink, id: string): Promise<boolean | null>;
};

type Entry = { readonly acked: boolean; readonly at: number; found?: boolean };
type Delivery = { readonly id: string; readonly kind: number; readonly relays: Map<string, Entry> };
/** `first`: ask only for the first event of each kind. `again`: ask for this event too. `now`: ask at once. */
type Urgency = 'first' | 'again' | 'now';

const MOST_DELIVERIES = 1_000;
/** Most relays return an event at once, and its writer waits for that. */
const FIRST_LOOK_AFTER_MS = 500;
/** Other relays may need a moment. Only after this wait does it count that they do not have the event. */
const READ_BACK_AFTER_MS = 3_000;

/** The kind that confirms a message's arrival. A room with news sends one, and asking for it would use up the room's requests. */
const DELIVERY_RECEIPT = 1465;

/** Relays store these kinds permanently and completely: they are not ephemeral, replaceable or addressable. */
const isRegularKind = (kind: number): boolean =>
  kind === 1 || kind === 2 || (kind >= 4 && kind < 45) || (kind >= 1_000 && kind < 10_000);

/**
 * A relay's acknowledgement is only a promise. This asks relays for events that they acknowledged, and remembers which of them
 * return events.
 */
export class DeliveryEvidence {
  readonly #needs: EvidenceNeeds;
  readonly #deliveries = new Map<string, Delivery>();
  /** Entries `<kind> <url>`: relays that were asked for an event of the kind, and those that returned one. */
  readonly #asked = new Set<string>();
  readonly #kept = new Set<string>();
  /** Entries `<event id> <url>`, while the relay is being asked. */
  readonly #asking = new Set<string>();
  readonly #timers = new Set<() => void>();
  #ended = false;

  constructor(needs: EvidenceNeeds) {
    this.#needs = needs;
  }

  acknowledged(url: string, event: NostrEvent): void {
    const delivery = this.#deliveryOf(event);
    const before = delivery.relays.get(url);
    delivery.relays.set(url, { acked: true, at: this.#needs.clock.nowMs() });
    this.#readBack(url, delivery, before?.acked ? 'again' : 'first');
  }

  /** For relays that did not answer in time: they may have the event nevertheless. */
  unacknowledged(urls: readonly string[], event: NostrEvent): void {
    const delivery = this.#deliveries.get(event.id);
    if (!delivery) return;
    for (const url of urls.filter((each) => !delivery.relays.has(each))) {
      delivery.relays.set(url, { acked: false, at: 0 });
      this.#readBack(url, delivery, 'again');
    }
  }

  /** Asks every relay at once that has not yet said whether it holds the event. */
  askBack(id: string): void {
    const delivery = this.#deliveries.get(id);
    for (const [url, { found }] of delivery?.relays ?? []) {
      if (delivery && found === undefined) this.#readBack(url, delivery, 'now');
    }
  }

  view(id: string, pending: number): PublishEvidence | null {
    const delivery = this.#deliveries.get(id);
    if (!delivery) return null;
    const { kind, relays } = delivery;
    const views = [...relays].map(([url, entry]) => {
      const link = this.#needs.readable(url);
      const lost = link?.record.unreturned?.includes(kind) ?? false;
      return { url, readable: !!link && isRegularKind(kind), ...entry, keeps: this.#kept.has(`${kind} ${url}`), lost };
    });
    return { kind, pending, relays: views };
  }

  end(): void {
    this.#ended = true;
    for (const stop of this.#timers) stop();
  }

  #deliveryOf({ id, kind }: NostrEvent): Delivery {
    const delivery = this.#deliveries.get(id) ?? { id, kind, relays: new Map() };
    this.#deliveries.set(id, delivery);
    if (this.#deliveries.size > MOST_DELIVERIES) this.#deliveries.delete(this.#deliveries.keys().next().value ?? '');
    return delivery;
  }

  #readBack(url: string, delivery: Delivery, urgency: Urgency): void {
    const { id, kind, relays } = delivery;
    const [mark, question] = [`${kind} ${url}`, `${id} ${url}`];
    if (!isRegularKind(kind) || kind === DELIVERY_RECEIPT) return;
    if (!this.#needs.readable(url) || this.#asking.has(question)) return;
    if (urgency === 'first' && this.#asked.has(mark)) return;
    if (relays.get(url)?.acked) this.#asked.add(mark);
    this.#asking.add(question);

    const look = async (isLast: boolean): Promise<void> => {
      const link = this.#needs.readable(url);
      const found = link ? await this.#needs.holds(link, id) : null;
      if (this.#ended) return;
      if (!found && !isLast) return this.#later(() => look(true), READ_BACK_AFTER_MS - FIRST_LOOK_AFTER_MS);
      this.#asking.delete(question);
      if (found !== null && link) this.#learn(link, delivery, found);
      else if (urgency === 'first') this.#asked.delete(mark); // the relay is asked for the next event of this kind instead
    };
    if (urgency === 'now') void look(true);
    else this.#later(() => look(false), FIRST_LOOK_AFTER_MS);
  }

  #learn(link: RelayLink, { kind, relays }: Delivery, found: boolean): void {
    const entry = relays.get(link.url);
    if (entry) entry.found = found;
    if (!entry?.acked) return; // this relay never acknowledged the event
    if (found) this.#kept.add(`${kind} ${link.url}`);
    const others = (link.record.unreturned ?? []).filter((each) => each !== kind);
    const unreturned = found ? others : [...others, kind];
    link.note({ unreturned: unreturned.length > 0 ? unreturned : undefined });
  }

  #later(run: () => unknown, milliseconds: number): void {
    const stop = this.#needs.clock.later(() => {
      this.#timers.delete(stop);
      run();
    }, milliseconds);
    this.#timers.add(stop);
  }
}
