import { isWholeNumber } from '../../check.ts';
import type { BoardSession } from '../ports.ts';
import { isRetired } from '../receive/identities.ts';
import { endpointsAt, readCurrentRecord } from '../record/installed-record.ts';
import { countIds, mergeEdits } from '../send/batches.ts';
import { hasAll } from '../send/variants.ts';
import { BoardHeldError } from '../session/errors.ts';
import { assertCanWrite } from '../session/fence.ts';
import type { BoardRows } from '../store/rows.ts';
import type { BatchRow, OutboxEntry, SignedPart } from '../store/sent-rows.ts';

/** Edits of this device that another part than the edit sender has signed. */
export type SignedBatch = Pick<BatchRow, 'batchId' | 'entryIds' | 'mergedBytes' | 'epoch' | 'k'> & {
  readonly relay: string;
  readonly parts: readonly SignedPart[];
};

export function stageBatch(
  { turn, boardId }: BoardSession,
  { batchId, entryIds, mergedBytes, epoch, k, relay, parts }: SignedBatch,
): Promise<void> {
  return turn(['batches', 'outbox'], async ({ rows, counters, save }) => {
    assertCanWrite(counters);
    const lists = [entryIds, k, parts.map(({ eventId }) => eventId)];
    if (!lists.every(isDistinct)) throw new Error('batch must have distinct entries, counters and signed parts');
    if (counters.epochEntry) throw new BoardHeldError({ reason: 'epoch-entry' });
    if (epoch !== counters.currentEpoch) throw new Error('batch epoch is not the current held epoch');
    if (await rows.get('batches', batchId)) throw new Error('batch id already exists');

    const waiting = new Map((await rows.outbox.all()).map((entry) => [entry.id, entry]));
    const entries = entryIds.map((id) => waiting.get(id)).filter(isUnbatched);
    if (entries.length < entryIds.length) throw new Error('outbox entry missing or already batched');
    const held = entries.find(({ hold }) => hold !== null);
    if (held) throw new Error(`outbox entry is held: ${held.hold}`);
    if (entries.some((entry) => isRetired([entry.k], counters))) {
      throw new Error('An outbox entry is under a client id a reload retired');
    }
    const merged = mergeEdits(entries);
    if (merged.k.join() !== k.join()) throw new Error('batch k does not match entries');
    const isWhole = merged.edits.length === entries.length && merged.bytes.join() === mergedBytes.join();
    if (!isWhole) throw new Error('batch merged bytes do not match entries');

    const counted = countIds(counters, epoch, k);
    for (const entry of entries) await rows.outbox.put({ ...entry, batchId });
    await rows.put('batches', { boardId, batchId, entryIds, mergedBytes, epoch, k, variants: { [relay]: [parts] } });
    save(counted);
  });
}

/** Gives its number among those of the relay. */
export function stageVariant(
  { turn }: BoardSession,
  batchId: string,
  relay: string,
  parts: readonly SignedPart[],
): Promise<number> {
  return turn(['batches'], async ({ rows, counters, save }) => {
    assertCanWrite(counters);
    const ids = parts.map(({ eventId }) => eventId);
    if (!isDistinct(ids)) throw new Error('signed variant needs distinct parts');
    const batch = await openBatch(rows, batchId);
    const known = new Set(Object.values(batch.variants).flatMap((each) => each.flat().map(({ eventId }) => eventId)));
    if (ids.some((id) => known.has(id))) throw new Error('signed variant reuses an event id');
    const own = batch.variants[relay] ?? [];
    await rows.put('batches', { ...batch, variants: { ...batch.variants, [relay]: [...own, parts] } });
    save({});
    return own.length;
  });
}

/** Lets go of it once each relay that counts has it. `now` is whole seconds. */
export function retireDeliveredBatch({ turn }: BoardSession, batchId: string, now: number): Promise<boolean> {
  return turn(['batches', 'epochs', 'outbox', 'records', 'relays'], async ({ rows, save }) => {
    if (!isWholeNumber(now) || now < 0) throw new Error('Invalid retirement time');
    const batch = await openBatch(rows, batchId);
    const [records, epoch] = await Promise.all([rows.get('records', batch.epoch), rows.get('epochs', batch.epoch)]);
    const body = records && epoch ? readCurrentRecord(records, epoch)?.body : undefined;
    const isOfBoard = (relay: string) => !body || endpointsAt(body, 'relays', now).includes(relay);
    const counting = (await rows.all('relays')).filter((row) => row.counting && isOfBoard(row.relay));
    const isDone = (relay: string) => hasAll(batch, relay, now);
    const isKept = !body || body.relays.some(isDone);
    if (counting.length === 0 || !isKept || !counting.every(({ relay }) => isDone(relay))) return false;
    for (const { id } of await rows.outbox.inBatch(batchId)) await rows.outbox.delete(id);
    await rows.delete('batches', batchId);
    save({});
    return true;
  });
}

async function openBatch(rows: BoardRows, batchId: string): Promise<BatchRow> {
  const batch = await rows.get('batches', batchId);
  if (!batch) throw new Error('batch missing');
  if (batch.closed) throw new Error('batch is closed');
  return batch;
}

const isDistinct = (values: readonly unknown[]): boolean => values.length > 0 && new Set(values).size === values.length;

const isUnbatched = (entry: OutboxEntry | undefined): entry is OutboxEntry => entry?.batchId === null;
