import { type Clock, pause } from '../../flow/clock.ts';
import { growingWait } from '../../flow/growing-wait.ts';
import { readEvent } from '../../nostr/event.ts';
import { BOARD_UPDATE_KIND } from '../encoding/kinds.ts';
import type { BoardRelays, Publication } from '../ports.ts';
import { type RelayPace, reserveSendBudget } from '../relays/budget.ts';
import { type Published, publishBoardEvent } from '../relays/publish.ts';
import type { SignedPart } from '../store/sent-rows.ts';
import { recordMissedEdits, signMissedEdits } from './missed-edits.ts';
import { recordAttempt, recordReadBack } from './receipts.ts';
import { isRefusing } from './relay-health.ts';
import type { RunSenderTurn, SigningKeys } from './sender-turn.ts';
import { readSignedBytes } from './sign-update.ts';
import { offerBatch } from './variants.ts';

export type RelayServiceNeeds = {
  readonly relays: Pick<BoardRelays, 'publish' | 'storedAt'>;
  readonly clock: Clock;
  readonly pace: RelayPace;
  readonly turn: RunSenderTurn;
};

export type RelayWork = {
  readonly relay: string;
  /** Oldest first. */
  readonly batchIds: readonly string[];
  readonly keys: SigningKeys;
  readonly signal: AbortSignal;
};

/** For a relay that is back and still does not keep what it missed. Each time it waits longer. */
const MISSED_AGAIN = { firstMs: 5_000, longestMs: 3_600_000, spread: 0 };

/** The person may have set a clock that goes back by so much between two passes, or leaps ahead. */
const [SMALL_STEP_MS, LARGE_STEP_MS] = [60_000, 300_000];

/** `serve` brings one relay what it lacks, and gives after how many milliseconds to go on, or 0 when it has all. */
export function createRelayService({ relays, clock, pace, turn }: RelayServiceNeeds) {
  /** Edits that a relay which takes nothing has been offered in this run. */
  const offered = new Set<string>();
  const failures = new Map<string, { readonly count: number; readonly until: number }>();
  /** What relays have said that refused the last edit. */
  const refusals = new Map<string, string>();
  let lookedAtMs = clock.nowMs();

  /** Once the clock has been set, a relay may take what it refused before. */
  function noticeSetClock(): void {
    const passedMs = clock.nowMs() - lookedAtMs;
    if (passedMs < -SMALL_STEP_MS || passedMs > LARGE_STEP_MS) offered.clear();
    lookedAtMs += passedMs;
  }

  async function offer(batchId: string, { relay, keys, signal }: RelayWork): Promise<number> {
    const mark = `${batchId} ${relay}`;
    for (let isAsked = false; ; isAsked = true) {
      signal.throwIfAborted();
      const mayTryRefusing = !offered.has(mark);
      const found = await turn((step) => offerBatch(step, { ...keys, batchId, relay, isAsked, mayTryRefusing }));
      if (found.next === 'nothing') return 0;
      if (found.next === 'wait') return found.ms;
      if (found.next === 'ask') {
        const { returned, isWhole } = await askBack(relay, found.parts, signal);
        await turn((step) => recordReadBack(step, batchId, relay, returned));
        if (isWhole) continue;
        const results = [{ status: 'unavailable', relay, eventId: '' }] as const;
        return turn((step) => recordAttempt(step, { batchId, relay, variant: 0, results, isWhole }));
      }
      const { variant, parts } = found;
      const { results, waitMs } = await send(parts, 'edit', relay, signal);
      const last = results.at(-1);
      if (!last) return waitMs;
      if (last.status === 'refused') refusals.set(relay, last.reason);
      else refusals.delete(relay);
      const isWhole = results.length === parts.length;
      const pauseMs = await turn(async (step) => {
        const wait = await recordAttempt(step, { batchId, relay, variant, results, isWhole });
        const health = await step.rows.get('relays', relay);
        if (health && isRefusing(health)) offered.add(mark);
        return wait;
      });
      return Math.max(waitMs, pauseMs);
    }
  }

  /** A little at a time, so that new edits go first. */
  async function offerMissed({ relay, keys, signal }: RelayWork): Promise<number> {
    const { count = 0, until = 0 } = failures.get(relay) ?? {};
    const hasMissed = await turn(({ rows }) => rows.get('relays', relay).then((health) => Boolean(health?.missed)));
    if (!hasMissed) return 0;
    const waitMs = Math.max(until - clock.steadyMs(), pace.peek(relay, 'other'));
    if (waitMs > 0) return waitMs;
    const missed = await turn((step) => signMissedEdits(step, relay, keys));
    if (!missed) return 0;
    const { results } = await send(missed.parts, 'other', relay, signal);
    const last = results.at(-1);
    if (last?.status === 'returned' || isFinal(last)) {
      failures.delete(relay);
      await turn((step) => recordMissedEdits(step, relay, missed.through));
      return 1;
    }
    const againMs = growingWait(MISSED_AGAIN, count, () => 0.5);
    failures.set(relay, { count: count + 1, until: clock.steadyMs() + againMs });
    return againMs;
  }

  /** Stops at the first event that the relay does not give back. Edits are kept, and may go on later; all else has to go out in one go. */
  async function send(parts: readonly SignedPart[], what: 'edit' | 'other', relay: string, signal: AbortSignal) {
    const results: Published[] = [];
    for (const { eventId, bytes } of parts) {
      for (let waitMs = await reserve(eventId, relay, what); waitMs > 0; waitMs = await reserve(eventId, relay, what)) {
        if (what === 'edit') return { results, waitMs };
        await pause(clock, waitMs);
        signal.throwIfAborted();
      }
      signal.throwIfAborted();
      const result = await publishBoardEvent({ relays, relay, bytes, signal });
      results.push(result);
      if (result.status !== 'returned') break;
    }
    return { results, waitMs: 0 };
  }

  /** Gives 0 when the event may go to the relay now. */
  async function reserve(eventId: string, relay: string, what: 'edit' | 'other'): Promise<number> {
    const { granted, retryAfterMs = 0 } = await turn((step) => {
      const { device } = step.activity;
      return reserveSendBudget(step, {
        device,
        eventIds: [eventId],
        clockId: pace.clockId,
        steadyMs: clock.steadyMs(),
      });
    });
    return granted ? pace.take(relay, what) : retryAfterMs;
  }

  async function askBack(relay: string, parts: readonly SignedPart[], signal: AbortSignal) {
    const own = new Map(parts.map(({ eventId, bytes }) => [eventId, JSON.stringify(readSignedBytes(bytes))]));
    const returned = new Set<string>();
    const filter = { kinds: [BOARD_UPDATE_KIND], ids: [...own.keys()] };
    const { eosed } = await relays.storedAt(relay)(
      [filter],
      (event) => {
        if (own.get(event.id) === JSON.stringify(readEvent(event))) returned.add(event.id);
      },
      signal,
    );
    return { returned: [...returned], isWhole: eosed.includes(relay) || returned.size === parts.length };
  }

  return {
    refusals: refusals as ReadonlyMap<string, string>,
    async serve(work: RelayWork): Promise<number> {
      noticeSetClock();
      for (const batchId of work.batchIds) {
        const waitMs = await offer(batchId, work);
        if (waitMs > 0) return waitMs;
      }
      return offerMissed(work);
    },
  };
}

const isFinal = (result: Publication | undefined) => result?.status === 'refused' && !result.retryable;
