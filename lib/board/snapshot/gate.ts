import * as Y from 'yjs';
import { devicePrefix } from '../encoding/client-ids.ts';
import { voidedClocks } from '../receive/policy.ts';
import type { SenderTurn } from '../send/sender-turn.ts';
import type { ClockId, MissingClocks } from '../store/received-rows.ts';
import type { StoreName } from '../store/schema.ts';

/** Why a snapshot has to wait: edits are on their way from here or to here, or the document holds some that do not count. */
export type SnapshotWait = 'doc' | 'outbox' | 'batch' | 'cut' | 'inbox';

/** What a turn must cover beside those of the sender. */
export const GATE_STORES = ['receiverWholes', 'voided'] as const satisfies readonly StoreName[];

/** Other parts of an edit that have not come by then may never come. */
const PARTS_MS = 3_600_000;
/** How long this device waits for something that is missing, before it says without it what the board is. */
const MISSING_MS = 7 * 24 * 3_600_000;

type Waiting = MissingClocks & { readonly epoch: number; readonly device: string };

/** Null when this device may say what the whole board is. */
export async function findSnapshotWait(turn: SenderTurn): Promise<SnapshotWait | null> {
  const { rows, doc, activity } = turn;
  if (doc.store.pendingStructs || doc.store.pendingDs) return 'doc';
  if ((await rows.outbox.all()).length > 0) return 'outbox';
  // closed ones stay for good
  if ((await rows.all('batches')).some(({ closed }) => !closed)) return 'batch';
  const records = await rows.get('records', activity.epoch);
  const voided = voidedClocks(records?.view ?? {}, await rows.all('voided'));
  if ([...voided].some(([client, from]) => Y.getState(doc.store, client) > from)) return 'cut';
  return (await receiverWorkBlocksSnapshot(turn)) ? 'inbox' : null;
}

/**
 * Whether an edit waits here that newcomers would miss with the snapshot, or one that builds on something that they would miss. An edit that
 * has waited for long may wait for ever, since a member can make one up: it comes with a later snapshot.
 */
async function receiverWorkBlocksSnapshot({ rows, doc, activity, nowMs }: SenderTurn): Promise<boolean> {
  const inbox = (await rows.count('inbox')) > 0 ? await rows.all('inbox') : [];
  const wholes = (await rows.all('receiverWholes')).filter(({ status }) => status !== 'refused');
  if (inbox.some((row) => row.device === activity.device && !row.retiredOwn)) return true;
  if (inbox.some(({ reason }) => reason === 'missing-record' || reason === 'missing-closing-record')) return true;
  if (wholes.some(({ status, firstReceivedAt }) => status === 'incomplete' && nowMs - firstReceivedAt < PARTS_MS)) {
    return true;
  }
  const records = await rows.get('records', activity.epoch);
  const carried = records?.view.priorClosings?.find(({ epoch }) => epoch === activity.epoch - 1)?.keep ?? [];
  const isThere = ({ client, clock }: ClockId) => clock < Y.getState(doc.store, client);
  const isAwaited = ({ epoch, device, missing = [] }: Waiting, receivedAt: number) => {
    // a member who was removed may have left something behind, and newcomers wait for the first snapshot under the new key
    const isByMember = epoch === activity.epoch || carried.includes(devicePrefix(device));
    return missing.every(isThere) || (isByMember && nowMs - receivedAt < MISSING_MS);
  };
  return (
    inbox.some((row) => row.reason === 'ready' && !row.whole && isAwaited(row, row.receivedAt)) ||
    wholes.some((whole) => whole.status === 'waiting' && isAwaited(whole, whole.firstReceivedAt))
  );
}
