import { isFiniteNumber } from '../../check.ts';
import type { Clock } from '../../flow/clock.ts';
import type { BoardTurn } from '../ports.ts';

export type BudgetRequest = {
  readonly device: string;
  /** Events that may have been sent already. */
  readonly eventIds: readonly string[];
  /** The clock by which the time is measured. It begins anew with each start of the program. */
  readonly clockId: string;
  readonly steadyMs: number;
};

/** Whether something may go out now, and else after which wait another try makes sense. */
export type Grant = { readonly granted: boolean; readonly retryAfterMs?: number | undefined };

/** A device may send so many events at once, and then one in each `TOKEN_MS`. */
const MOST_TOKENS = 5;
const TOKEN_MS = 2_000;

const GRANTED: Grant = { granted: true };

/**
 * Takes each event's share of what this device may send on the board. An event that has had its share may be sent again, and to as many
 * relays as there are. Needs the stores `device` and `signed`.
 */
export async function reserveSendBudget(
  { rows, counters: { boardId } }: BoardTurn,
  { device, eventIds, clockId, steadyMs }: BudgetRequest,
): Promise<Grant> {
  const events = await Promise.all(
    eventIds.map(async (eventId) => {
      const row = await rows.get('signed', eventId);
      const isOwn = row?.origin === 'local' && row.devicePubkey === device && row.possiblyPublished;
      if (!isOwn) throw new Error('Missing authorised local update');
      return row;
    }),
  );
  const counted = events.filter((row) => !row.sendBudgetReserved);
  if (counted.length === 0) return GRANTED;
  if (counted.length > MOST_TOKENS) throw new Error('Invalid send-budget request');

  const id = `sender:1470:${boardId}:${device}`;
  const kept = await rows.device.get(id);
  const left = kept?.tokens;
  const since = kept?.steadyMs;
  // the stored number may be damaged, and a full budget does no harm
  const before = isFiniteNumber(left) ? Math.min(MOST_TOKENS, Math.max(0, left)) : MOST_TOKENS;
  const passed = kept?.clockId === clockId && isFiniteNumber(since) ? Math.max(0, steadyMs - since) : 0;
  const tokens = Math.min(MOST_TOKENS, before + passed / TOKEN_MS);
  const isGranted = tokens >= counted.length;
  await rows.device.put({ id, clockId, steadyMs, tokens: isGranted ? tokens - counted.length : tokens });
  if (!isGranted) return { granted: false, retryAfterMs: Math.ceil((counted.length - tokens) * TOKEN_MS) };
  await Promise.all(counted.map((row) => rows.put('signed', { ...row, sendBudgetReserved: true })));
  return GRANTED;
}

/**
 * The pace at which this device sends to each relay. Relays take some 240 frames a minute from one address, and then nothing more, not even
 * messages of rooms. An event that is asked back costs three frames. So all boards of this device share one pace.
 */
export type RelayPace = {
  /** The clock for `reserveSendBudget`: edits and all other events of a device share one budget, which grows by one clock only. */
  readonly clockId: string;
  /**
   * Gives 0 when an event may go to the relay now, and else how many milliseconds to wait. Edits go first: other events, such as parts of a
   * snapshot, leave them their share.
   */
  take(relay: string, what: 'edit' | 'other'): number;
  /** Gives what `take` would give, and takes nothing. */
  peek(relay: string, what: 'edit' | 'other'): number;
};

export function createRelayPace(clock: Pick<Clock, 'steadyMs'>): RelayPace {
  const relays = new Map<string, { readonly tokens: number; readonly at: number }>();

  function tokensOf(relay: string): number {
    const before = relays.get(relay);
    return before ? Math.min(MOST_TOKENS, before.tokens + (clock.steadyMs() - before.at) / TOKEN_MS) : MOST_TOKENS;
  }

  function peek(relay: string, what: 'edit' | 'other'): number {
    const needed = what === 'edit' ? 1 : MOST_TOKENS;
    return Math.max(0, Math.ceil((needed - tokensOf(relay)) * TOKEN_MS));
  }

  return {
    clockId: crypto.randomUUID(),
    peek,
    take(relay, what) {
      const waitMs = peek(relay, what);
      if (waitMs === 0) relays.set(relay, { tokens: tokensOf(relay) - 1, at: clock.steadyMs() });
      return waitMs;
    },
  };
}
