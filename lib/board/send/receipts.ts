import { readCurrentRecord } from '../record/installed-record.ts';
import type { Published } from '../relays/publish.ts';
import type { BatchRow, RelayPause, RelayRow } from '../store/sent-rows.ts';
import { isRefusing, NEVER_RETURNS, refusalOf, relaysOf } from './relay-health.ts';
import type { SenderTurn } from './sender-turn.ts';
import { hasAll } from './variants.ts';

/** Each failure doubles the wait, from the first of these to the last. */
const SHORTEST_PAUSE_MS = 2_000;
const LONGEST_PAUSE_MS = 60_000;
/** How often an edit is signed anew for a relay that took it and did not keep it. */
const MOST_RESIGNS = 3;

/** Notes which events a relay gave back. */
export async function recordReadBack(
  { rows, now }: SenderTurn,
  batchId: string,
  relay: string,
  eventIds: readonly string[],
): Promise<void> {
  const batch = await rows.get('batches', batchId);
  if (!batch || eventIds.length === 0) return;
  const health = await rows.get('relays', relay);
  await rows.put('batches', withoutTrouble(await markReturned(rows, batch, relay, eventIds), relay));
  if (health && (!health.counting || health.reason)) {
    await rows.put('relays', { ...health, counting: true, reason: null, changedAt: now * 1000, lastAnsweredAt: now });
  }
}

export type Attempted = {
  readonly batchId: string;
  readonly relay: string;
  readonly variant: number;
  /** The relays' answers, in the order in which the events were sent. */
  readonly results: readonly Published[];
  /** Each event has been tried. */
  readonly isWhole: boolean;
};

/** Notes what became of an edit at one relay. Gives after how many milliseconds to try again, 0 when it is there. */
export async function recordAttempt(turn: SenderTurn, attempted: Attempted): Promise<number> {
  const { batchId, relay, variant, results, isWhole } = attempted;
  const { rows, now, nowMs } = turn;
  const returned = results.filter(({ status }) => status === 'returned').map(({ eventId }) => eventId);
  await recordReadBack(turn, batchId, relay, returned);
  const batch = await rows.get('batches', batchId);
  const health = await rows.get('relays', relay);
  if (!batch || !health) return 0;

  const isDone = hasAll(batch, relay, now);
  const failure = results.find(({ status }) => status !== 'returned');
  const isRefused = failure?.status === 'refused' && !failure.retryable;
  const tried: BatchRow = isWhole
    ? { ...batch, attemptedVariantByRelay: { ...batch.attemptedVariantByRelay, [relay]: variant } }
    : batch;
  const pause = failure && !isRefused ? nextPause(batch, relay, nowMs) : null;
  await rows.put('batches', {
    ...tried,
    ...(isRefused && { refusedBy: [...new Set([...(batch.refusedBy ?? []), relay])].sort() }),
    ...(pause && { relayBackoff: [...pausesOfOthers(batch, relay), pause] }),
  });

  const isLosing =
    isWhole && !isDone && failure?.status !== 'refused' && (batch.resignCountByRelay?.[relay] ?? 0) >= MOST_RESIGNS;
  const reason = isRefused ? refusalOf(failure.reason) : isLosing ? NEVER_RETURNS : null;
  if (reason) await rows.put('relays', { ...health, counting: false, reason, changedAt: nowMs });
  return pause?.delayMs ?? 0;
}

/** Lets go of an edit once each relay that counts has it. Relays that are away get it when they are back, and nothing waits for that. */
export async function retireSenderBatch(turn: SenderTurn, batchId: string): Promise<boolean> {
  const { rows, activity, now } = turn;
  const batch = await rows.get('batches', batchId);
  if (!batch || batch.closed) return true;
  const relays = await relaysOf(turn);
  const isDone = ({ relay }: RelayRow) => hasAll(batch, relay, now);
  const awaited = relays.filter(({ relay, counting }) => counting && !batch.refusedBy?.includes(relay));
  if (awaited.length === 0 || !awaited.every(isDone)) return false;

  const records = await rows.get('records', activity.epoch);
  const epoch = await rows.get('epochs', activity.epoch);
  const record = records && epoch && readCurrentRecord(records, epoch);
  if (!record) throw new Error('Current board record body is unreadable');
  // the other relays are those that the board has left, which are not read for long
  const isKept = relays.some((row) => record.body.relays.includes(row.relay) && isDone(row));
  if (!isKept) return false;

  const entries = await rows.outbox.inBatch(batchId);
  const edits = entries.map(({ docSeq }) => docSeq);
  for (const row of relays.filter((each) => !isDone(each) && !isRefusing(each))) {
    const { from, through } = row.missed ?? { from: Number.POSITIVE_INFINITY, through: 0 };
    const missed = { from: Math.min(from, ...edits), through: Math.max(through, ...edits) };
    await rows.put('relays', { ...row, missed });
  }
  await Promise.all(entries.map(({ id }) => rows.outbox.delete(id)));
  await rows.delete('batches', batchId);
  return true;
}

/** Whether a relay has given back all of the batch. */
export const hasArrived = ({ variants }: BatchRow): boolean =>
  Object.values(variants)
    .flat()
    .some((parts) => parts.every(({ returnedBy }) => returnedBy.length > 0));

async function markReturned(
  rows: SenderTurn['rows'],
  batch: BatchRow,
  relay: string,
  eventIds: readonly string[],
): Promise<BatchRow> {
  const returned = new Set(eventIds);
  for (const eventId of returned) {
    const row = await rows.get('signed', eventId);
    if (row?.origin !== 'local') throw new Error('Returned event does not match its authorised archive');
    if (!row.returnedBy.includes(relay)) await rows.put('signed', { ...row, returnedBy: [...row.returnedBy, relay] });
  }
  const variants = (batch.variants[relay] ?? []).map((parts) =>
    parts.map((part) =>
      part.possiblyPublished && returned.has(part.eventId) && !part.returnedBy.includes(relay)
        ? { ...part, returnedBy: [...part.returnedBy, relay] }
        : part,
    ),
  );
  return { ...batch, variants: { ...batch.variants, [relay]: variants } };
}

function withoutTrouble({ refusedBy = [], ...batch }: BatchRow, relay: string): BatchRow {
  const others = refusedBy.filter((each) => each !== relay);
  return { ...batch, relayBackoff: pausesOfOthers(batch, relay), ...(others.length > 0 && { refusedBy: others }) };
}

export const pausesOfOthers = ({ relayBackoff = [] }: Pick<BatchRow, 'relayBackoff'>, relay: string) =>
  relayBackoff.filter((pause) => pause.relay !== relay);

export function nextPause({ relayBackoff }: Pick<BatchRow, 'relayBackoff'>, relay: string, nowMs: number): RelayPause {
  const before = relayBackoff?.find((pause) => pause.relay === relay)?.delayMs;
  const delayMs = before ? Math.min(LONGEST_PAUSE_MS, before * 2) : SHORTEST_PAUSE_MS;
  return { relay, delayMs, nextAllowedMs: nowMs + delayMs };
}
