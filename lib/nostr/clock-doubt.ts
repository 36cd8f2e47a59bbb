import type { Clock } from '../flow/clock.ts';
import { isEphemeralKind, type NostrEvent } from './event.ts';
import { reasonPrefix } from './relay-texts.ts';

/** A relay's answer to an event of this device: null when it accepted the event, otherwise its reason. */
export type Verdict = (url: string, event: NostrEvent, refusal: string | null) => void;

/** An event that left later than this after it was made may really be too old, for example after the computer slept. */
const JUST_MADE_MS = 10_000;
/** A single refusal may have had another reason, such as the event's size. */
const REFUSALS_IN_A_ROW = 2;

/**
 * Relays refuse to pass on events that are older than a minute. When a relay calls new events of that kind invalid, but accepts
 * events that it stores, its clock differs from that of this computer. `tell` is called when that begins or ends for the relays
 * as a whole.
 */
export function doubtClock(clock: Pick<Clock, 'nowMs'>, tell: (isWrong: boolean) => void): Verdict {
  const refusals = new Map<string, number>();
  /** Relays that also refuse events which they would store: their reason is not the time. */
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
