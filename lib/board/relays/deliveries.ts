import type { Publication } from '../ports.ts';
import type { RelayPause } from '../store/sent-rows.ts';
import { pauseLeft } from './relay-pause.ts';

/** What each relay did with one event. */
export type EventDelivery = {
  readonly possiblyPublishedTo: readonly string[];
  readonly returnedBy: readonly string[];
  readonly refusedBy: readonly Refusal[];
  /** The relays that gave the event back once and then had it no more, and how often that happened. */
  readonly lostBy?: readonly { readonly relay: string; readonly count: number }[];
};

/** How often a relay has refused an event. Refusals for now and refusals for good are counted apart. */
export type Refusal = {
  readonly relay: string;
  readonly retryable: boolean;
  readonly reason: string;
  readonly count: number;
};

/** How far several events have come. A plain value, stored by its owner. */
export type Deliveries = {
  /** The delivery of each event, by the key of its parcel. An event that was never sent has none. */
  readonly events: Readonly<Record<string, EventDelivery>>;
  readonly relayBackoff: readonly RelayPause[];
};

export const NOTHING_SENT: Deliveries = { events: {}, relayBackoff: [] };

const UNSENT: EventDelivery = { possiblyPublishedTo: [], returnedBy: [], refusedBy: [] };

const MOST_REFUSALS = 3;
const LONGEST_REASON = 200;
const FIRST_PAUSE_MS = 2_000;
const LONGEST_PAUSE_MS = 60_000;
/** The pause for a relay that refuses the event for good, or loses it again and again. */
const HOPELESS_PAUSE_MS = 3_600_000;

export const deliveryOf = ({ events }: Deliveries, key: string): EventDelivery => events[key] ?? UNSENT;

/** Whether the relay has refused the event so often that it is asked only now and then. */
export const refusesForGood = ({ refusedBy }: EventDelivery, relay: string): boolean =>
  refusedBy.some((each) => each.relay === relay && !each.retryable && each.count >= MOST_REFUSALS);

/** For how many milliseconds the relay is still left alone. */
export const waitFor = ({ relayBackoff }: Deliveries, relay: string, nowMs: number): number =>
  pauseLeft(relayBackoff, relay, nowMs);

/** Notes that an event is about to leave: from then on the relay may have it. */
export function noteSending(deliveries: Deliveries, key: string, relay: string): Deliveries {
  const delivery = deliveryOf(deliveries, key);
  return withDelivery(deliveries, key, {
    ...delivery,
    possiblyPublishedTo: [...new Set([...delivery.possiblyPublishedTo, relay])],
  });
}

export function noteAnswer(
  deliveries: Deliveries,
  key: string,
  relay: string,
  answer: Publication,
  nowMs: number,
): Deliveries {
  const delivery = deliveryOf(deliveries, key);
  if (!delivery.possiblyPublishedTo.includes(relay)) throw new Error('This event was never sent to the relay');
  const next = afterAnswer(delivery, relay, answer);
  const others = deliveries.relayBackoff.filter((each) => each.relay !== relay);
  const noted = withDelivery(deliveries, key, next);
  if (answer.status === 'returned') return { ...noted, relayBackoff: others };
  const isFinal = answer.status === 'refused' && !answer.retryable && refusesForGood(next, relay);
  const before = deliveries.relayBackoff.find((each) => each.relay === relay)?.delayMs;
  const delayMs = isFinal ? HOPELESS_PAUSE_MS : Math.min(LONGEST_PAUSE_MS, before ? before * 2 : FIRST_PAUSE_MS);
  return { ...noted, relayBackoff: [...others, { relay, delayMs, nextAllowedMs: nowMs + delayMs }] };
}

/** Notes that these relays gave everything they hold, and not the event. They get it again after a pause that grows each time. */
export function noteLost(deliveries: Deliveries, key: string, relays: readonly string[], nowMs: number): Deliveries {
  const delivery = deliveryOf(deliveries, key);
  const losing = delivery.returnedBy.filter((relay) => relays.includes(relay));
  if (losing.length === 0) return deliveries;
  const { lostBy = [], returnedBy } = delivery;
  const isOther = (each: { readonly relay: string }) => !losing.includes(each.relay);
  const lost = losing.map((relay) => ({ relay, count: (lostBy.find((each) => each.relay === relay)?.count ?? 0) + 1 }));
  const pauses = lost.map(({ relay, count }) => {
    const delayMs = Math.min(HOPELESS_PAUSE_MS, FIRST_PAUSE_MS * 2 ** (count - 1));
    return { relay, delayMs, nextAllowedMs: nowMs + delayMs };
  });
  const next = {
    ...delivery,
    returnedBy: returnedBy.filter((relay) => !losing.includes(relay)),
    lostBy: [...lostBy.filter(isOther), ...lost],
  };
  const noted = withDelivery(deliveries, key, next);
  return { ...noted, relayBackoff: [...deliveries.relayBackoff.filter(isOther), ...pauses] };
}

function afterAnswer(delivery: EventDelivery, relay: string, answer: Publication): EventDelivery {
  const { returnedBy, refusedBy } = delivery;
  if (answer.status === 'returned') return { ...delivery, returnedBy: [...new Set([...returnedBy, relay])] };
  if (answer.status !== 'refused') return delivery;
  const { retryable, reason } = answer;
  const isSame = (each: Refusal) => each.relay === relay && each.retryable === retryable;
  const count = (refusedBy.find(isSame)?.count ?? 0) + 1;
  const refusal: Refusal = { relay, retryable, reason: reason.slice(0, LONGEST_REASON), count };
  return { ...delivery, refusedBy: [...refusedBy.filter((each) => !isSame(each)), refusal] };
}

const withDelivery = (deliveries: Deliveries, key: string, delivery: EventDelivery): Deliveries => ({
  ...deliveries,
  events: { ...deliveries.events, [key]: delivery },
});
