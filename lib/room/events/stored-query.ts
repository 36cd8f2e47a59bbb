import { isRecord } from '../../check.ts';
import type { Filter, NostrEvent } from '../../nostr/event.ts';

/** Which relays were asked for stored events, which of them sent all, and which could not answer. */
export type StoredQueryOutcome = {
  readonly queried: readonly string[];
  readonly eosed: readonly string[];
  readonly unavailable: readonly string[];
};

/**
 * Asks relays for their stored events, and resolves when each has answered or is known to be unavailable. Callers check the
 * outcome and the events, because a host may pass its own function.
 */
export type StoredQuery = (
  filters: readonly Filter[],
  onEvent: (event: NostrEvent, source?: string) => void,
  signal?: AbortSignal,
) => Promise<StoredQueryOutcome>;

/** Throws unless the outcome of every relay is known and at least one answered. Silence never counts as "there is nothing". */
export function assertCompleteStoredQuery(outcome: unknown): asserts outcome is StoredQueryOutcome {
  const { queried, eosed, unavailable } = isRecord(outcome) ? outcome : {};
  if (!Array.isArray(queried) || !Array.isArray(eosed) || !Array.isArray(unavailable)) {
    throw new Error('stored query returned no source outcomes');
  }
  const areSources = [queried, eosed, unavailable].every(
    (list) => list.every((source) => typeof source === 'string' && source) && !hasRepeats(list),
  );
  if (!areSources || queried.length === 0 || eosed.length === 0) {
    throw new Error('stored query lacks a real EOSE or has invalid source outcomes');
  }
  const reported = [...eosed, ...unavailable];
  if (hasRepeats(reported) || reported.length !== queried.length || !reported.every((each) => queried.includes(each))) {
    throw new Error('stored query did not report every queried source exactly once');
  }
}

const hasRepeats = (list: readonly unknown[]): boolean => new Set(list).size !== list.length;
