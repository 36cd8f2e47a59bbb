import type { Clock } from '../flow/clock.ts';
import { messageOf } from '../message-of.ts';
import type { NostrEvent } from './event.ts';
import { closedByUs, type FailureKind, RelayFailure } from './relay-client.ts';
import type { RelayLink } from './relay-link.ts';
import { PAUSED, writeRefusalText } from './relay-texts.ts';

/** At least one relay refused the event, and none is known to have accepted it. */
export class EventRejectedError extends Error {
  override readonly name = 'EventRejectedError';
  /** A relay was sent the event and did not answer, perhaps before it refused another attempt. */
  readonly mayBeOut: boolean;

  constructor(message: string, mayBeOut = false) {
    super(message);
    this.mayBeOut = mayBeOut;
  }
}

/** No relay answered: it is unknown whether one of them has the event. */
export class NoRelayReachedError extends Error {
  override readonly name = 'NoRelayReachedError';
  /** The event was not sent because of the relays' pauses, so this attempt says nothing about its chances. */
  readonly wasPaused: boolean;

  constructor(message: string, wasPaused = false) {
    super(message);
    this.wasPaused = wasPaused;
  }
}

/** Whether the network failed, so that trying again later may help. */
export const isRelayTrouble = (error: unknown): error is EventRejectedError | NoRelayReachedError =>
  error instanceof EventRejectedError || error instanceof NoRelayReachedError;

export type PublisherNeeds = {
  readonly clock: Clock;
  /** The present connection to a relay. Undefined once the relay was removed or the pool closed. */
  link(url: string): RelayLink | undefined;
  /** Called with each relay that accepts the event, even long after the first one. */
  onTaken(url: string): void;
};

/** A relay is tried again and again for this long. An attempt that began before the end may finish. */
const WINDOW_MS = 20_000;
/** The first pause from the beginning of one attempt at a relay to the next. */
const FIRST_PAUSE_MS = 1_000;
const LATER_PAUSE_MS = 3_000;

export type Publication = {
  readonly id: string;
  /** The relays that are still being tried. */
  readonly pending: ReadonlySet<string>;
  /** Resolves when the first relay accepts the event, and rejects when no relay did. */
  readonly taken: Promise<void>;
  /** Resolves when the last relay has accepted the event, refused it or been given up. */
  readonly over: Promise<unknown>;
};

/** Sends the event to all relays at once. It leaves during the call where a relay is connected. */
export function publishToRelays(event: NostrEvent, urls: readonly string[], needs: PublisherNeeds): Publication {
  const startedAt = needs.clock.steadyMs();
  const pending = new Set(urls);
  const unanswered = new Set<string>();
  const attempts = urls.map((url) =>
    publishTo(url, event, startedAt, { ...needs, unanswered }).finally(() => pending.delete(url)),
  );
  const taken = firstTaken(attempts, urls, unanswered);
  return { id: event.id, pending, taken, over: Promise.allSettled(attempts) };
}

async function firstTaken(
  attempts: readonly Promise<void>[],
  urls: readonly string[],
  unanswered: ReadonlySet<string>,
): Promise<void> {
  try {
    await Promise.any(attempts);
  } catch (error) {
    throw nobodyTook(urls, (error as AggregateError).errors, unanswered.size > 0);
  }
}

/** The error for an event that no relay accepted, with the failure of each relay in their order. */
export function nobodyTook(urls: readonly string[], failures: readonly unknown[], mayBeOut = false): Error {
  const list = failures.map((failure, index) => `${urls[index]}: ${messageOf(failure)}`).join('; ');
  const kinds = new Set(failures.map((failure) => (isRelayFailure(failure) ? failure.kind : 'refused')));
  if (kinds.has('refused')) return new EventRejectedError(`every relay rejected the event (${list})`, mayBeOut);
  const wasPaused = kinds.size === 1 && kinds.has('held');
  return new NoRelayReachedError(`no relay could be reached in time (${list})`, wasPaused);
}

type AttemptNeeds = PublisherNeeds & {
  /** Relays of which it is unknown whether they have the event. */
  readonly unanswered: Set<string>;
};

async function publishTo(url: string, event: NostrEvent, startedAt: number, needs: AttemptNeeds): Promise<void> {
  const { clock, link, onTaken, unanswered } = needs;
  const until = startedAt + WINDOW_MS;
  for (let pause = FIRST_PAUSE_MS; ; pause = LATER_PAUSE_MS) {
    const relay = link(url);
    if (!relay) throw closedByUs();
    const attemptAt = clock.steadyMs();
    try {
      if (relay.backoff.writeHeld(url)) throw new RelayFailure('held');
      const client = relay.client ?? (await relay.reach(Math.max(until, attemptAt + relay.approvalMs)));
      await client.publish(event);
      const publishLatencyMs = clock.steadyMs() - startedAt;
      relay.note({ lastPublishedAt: clock.nowMs(), publishLatencyMs, lastError: undefined });
      onTaken(url);
      return;
    } catch (failure) {
      if (isUnanswered(failure)) unanswered.add(url);
      if (!relay.barred) noteFailure(relay, failure);
      if (relay.barred || !mayPass(failure) || clock.steadyMs() >= until) throw failure;
      relay.endSilent(attemptAt, failure);
      await relay.rest(Math.min(attemptAt + pause, until) - clock.steadyMs());
    }
  }
}

/** The text that the person reads beside the relay. Empty for a relay that was not tried. */
const FAILURE_TEXTS: Readonly<Record<FailureKind, (message: string) => string | null>> = {
  'connect-timeout': () => 'Connection failed',
  'connect-failed': () => 'Connection failed',
  'publish-timeout': () => 'Publish timed out',
  closed: () => 'Publish timed out',
  refused: writeRefusalText,
  held: () => PAUSED,
  skipped: () => null,
};

function noteFailure(relay: RelayLink, failure: unknown): void {
  const text = isRelayFailure(failure)
    ? FAILURE_TEXTS[failure.kind](failure.message)
    : 'Last publish failed or was rejected';
  if (text) relay.note({ lastError: text });
}

const isRelayFailure = (failure: unknown): failure is RelayFailure => failure instanceof RelayFailure;
const isUnanswered = (failure: unknown): boolean =>
  isRelayFailure(failure) && (failure.kind === 'publish-timeout' || failure.kind === 'closed');
const mayPass = (failure: unknown): failure is RelayFailure =>
  isRelayFailure(failure) && failure.kind !== 'refused' && failure.kind !== 'held';
