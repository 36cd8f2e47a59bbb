import type { Clock } from '../flow/clock.ts';
import { isEphemeralKind, type NostrEvent } from './event.ts';
import { reasonPrefix } from './relay-texts.ts';

/** What a relay made of an event of this device: null when it took it, else its reason. */
export type Verdict = (url: string, event: NostrEvent, refusal: string | null) => void;

/** An event that left later than this after it was made may really be too old, as after the computer slept. */
const JUST_MADE_MS = 10_000;
/** A single one may have had another fault, such as its size. */
const REFUSALS_IN_A_ROW = 2;

/**
 * Relays refuse to pass on what is older than a minute. One that calls new events of that kind invalid, and does not say so of
 * those that it stores, has another time than this computer. `tell` hears whether there is such a relay, when that changes.
 */
export function doubtClock(clock: Pick<Clock, 'nowMs'>, tell: (isWrong: boolean) => void): Verdict {
  const refusals = new Map<string, number>();
  /** They refuse what they would store as well, so it is not the time. */
  const strict = new Set<string>();
  let isWrong = false;

  return (url, { kind, created_at }, refusal) => {
    const isInvalid = refusal !== null && reasonPrefix(refusal) === 'invalid';
    if (!isEphemeralKind(kind)) {
      if (isInvalid) strict.add(url);
      else if (refusal === null) strict.delete(url);
    } else if (refusal === null) {
      refusals.delete(url);
    } else if (isInvalid && clock.nowMs() - created_at * 1000 < JUST_MADE_MS) {
      refusals.set(url, (refusals.get(url) ?? 0) + 1);
    }
    const wasWrong = isWrong;
    isWrong = [...refusals].some(([relay, count]) => count >= REFUSALS_IN_A_ROW && !strict.has(relay));
    if (isWrong !== wasWrong) tell(isWrong);
  };
}
