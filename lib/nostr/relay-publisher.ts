import type { Clock } from '../flow/clock.ts';
import type { NostrEvent } from './event.ts';
import { closedByUs, RelayFailure } from './relay-client.ts';
import type { RelayLink } from './relay-link.ts';

/** At least one relay refused the event, and none took it. */
export class EventRejectedError extends Error {
  override readonly name = 'EventRejectedError';
}

/** No relay answered: nobody knows whether one of them has the event. */
export class NoRelayReachedError extends Error {
  override readonly name = 'NoRelayReachedError';
}

/** Whether it was the network that failed, and trying again later may help. */
export const isRelayTrouble = (error: unknown): error is EventRejectedError | NoRelayReachedError =>
  error instanceof EventRejectedError || error instanceof NoRelayReachedError;

export type PublisherNeeds = {
  readonly clock: Clock;
  /** The link of the moment; none once the relay was removed or everything closed. */
  link(url: string): RelayLink | undefined;
};

/** So long a relay is tried again and again. An attempt that began before the end is waited for. */
const WINDOW_MS = 20_000;

export type Publication = {
  /** Resolves with the first relay that takes the event, rejects when none did. */
  readonly taken: Promise<void>;
  /** Resolves when the last relay has taken it, refused it or been given up. */
  readonly over: Promise<unknown>;
};

/** Sends the event to all relays at once, during the call where they are connected. */
export function publishToRelays(event: NostrEvent, urls: readonly string[], needs: PublisherNeeds): Publication {
  const until = needs.clock.nowMs() + WINDOW_MS;
  const attempts = urls.map((url) => publishTo(url, event, until, needs));
  return { taken: firstTaken(attempts, urls), over: Promise.allSettled(attempts) };
}

async function firstTaken(attempts: readonly Promise<void>[], urls: readonly string[]): Promise<void> {
  try {
    await Promise.any(attempts);
  } catch (error) {
    const failures: readonly unknown[] = (error as AggregateError).errors;
    const list = failures.map((failure, index) => `${urls[index]}: ${textOf(failure)}`).join('; ');
    if (failures.every(mayPass)) throw new NoRelayReachedError(`no relay could be reached in time (${list})`);
    throw new EventRejectedError(`every relay rejected the event (${list})`);
  }
}

async function publishTo(
  url: string,
  event: NostrEvent,
  until: number,
  { clock, link }: PublisherNeeds,
): Promise<void> {
  link(url)?.hurry();
  for (;;) {
    const relay = link(url);
    if (!relay) throw closedByUs();
    const startedAt = clock.nowMs();
    let client = relay.client;
    try {
      client ??= await relay.reach(until);
      return await client.publish(event);
    } catch (failure) {
      if (!mayPass(failure) || clock.nowMs() >= until) throw failure;
      // a connection on which nothing at all comes back is dead, whatever the socket says
      if (client?.open && client.heardAt < startedAt) {
        client.close(failure);
        relay.hurry();
      }
    }
  }
}

const mayPass = (failure: unknown): failure is RelayFailure =>
  failure instanceof RelayFailure && failure.kind !== 'refused';
const textOf = (failure: unknown): string => (failure instanceof Error ? failure.message : String(failure));
