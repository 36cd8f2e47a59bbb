import { type Clock, nowSeconds, pause, type Seconds } from '../../flow/clock.ts';
import { untilAborted } from '../../flow/until-aborted.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { RelayFailure } from '../../nostr/relay-client.ts';
import type { Publication } from '../ports.ts';
import type { BoardRelay } from './relay-list.ts';

type SendNeeds = {
  readonly clock: Clock;
  /** For all of it: to reach the relay, to send the event and to get it back. */
  readonly timeoutMs: number;
  readonly signal?: AbortSignal | undefined;
};

/** Refusals for now. */
const MAY_PASS = /^(rate-limited|error):/;
/** Relays word this as they like. */
const ABOUT_DATE = /created_at|timestamp|in the future|too far off/i;
/** An event so old only gets older: a relay that refuses it for its date will never take it. */
const OLD_SECONDS: Seconds = 24 * 60 * 60;
/** The pause before the second question: some relays need a moment before they give back what they took. */
const ASK_AGAIN_MS = 1_000;

/** Whether a relay refuses an event because of its date: it may take the event later, or once the clock of this computer has been set. */
export const isAboutDate = (refusal: string): boolean => ABOUT_DATE.test(refusal);

/** Sends an event to one relay and asks for it back: only that proves that it is there. */
export function sendEvent(relay: BoardRelay, event: NostrEvent, needs: SendNeeds): Promise<Publication> {
  const until = needs.clock.steadyMs() + needs.timeoutMs;
  return untilAborted(async () => {
    const failure = await offer(relay, event, until, needs);
    if (failure?.kind === 'refused') {
      const reason = failure.message;
      const isFresh = nowSeconds(needs.clock) - event.created_at < OLD_SECONDS;
      return { status: 'refused', retryable: MAY_PASS.test(reason) || (isAboutDate(reason) && isFresh), reason };
    }
    const mayBeOut = !failure || failure.kind === 'publish-timeout' || failure.kind === 'closed';
    return { status: mayBeOut && (await givesBack(relay, event, until, needs)) ? 'returned' : 'unavailable' };
  }, needs.signal);
}

/** Null when the relay says that it took the event. */
async function offer(
  { pool, url }: BoardRelay,
  event: NostrEvent,
  until: number,
  { clock, signal }: SendNeeds,
): Promise<RelayFailure | null> {
  for (;;) {
    try {
      await pool.publishQuietly(url, event);
      return null;
    } catch (error) {
      if (!(error instanceof RelayFailure)) throw error;
      // the pool waits shorter for a connection than that may take
      const isDialling = error.kind === 'skipped' && clock.steadyMs() < until;
      if (!isDialling || signal?.aborted) return error;
    }
  }
}

async function givesBack(
  { pool, url }: BoardRelay,
  { id }: NostrEvent,
  until: number,
  { clock, signal }: SendNeeds,
): Promise<boolean> {
  const ask = async () => {
    const left = until - clock.steadyMs();
    if (left <= 0 || signal?.aborted) return null;
    const { events, complete } = await pool.query(url, [{ ids: [id] }], left, undefined, { signal });
    return complete || events.length > 0 ? events.length > 0 : null;
  };
  const first = await ask();
  if (first !== false) return first === true;
  await pause(clock, ASK_AGAIN_MS);
  return (await ask()) === true;
}
