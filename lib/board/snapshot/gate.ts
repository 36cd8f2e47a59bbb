import * as Y from 'yjs';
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
 * Whether an edit waits here that newcomers would miss with the snapshot. An edit that waits for a lost one, or for a person's approval,
 * may wait for ever: it comes with a later snapshot.
 */
async function receiverWorkBlocksSnapshot({ rows, doc, activity, nowMs }: SenderTurn): Promise<boolean> {
  const { epoch, device } = activity;
  const inbox = (await rows.count('inbox')) > 0 ? await rows.all('inbox') : [];
  const wholes = (await rows.all('receiverWholes')).filter(({ status }) => status !== 'refused');
  if (inbox.some((row) => row.device === device && !row.retiredOwn)) return true;
  if (inbox.some(({ reason }) => reason === 'missing-record' || reason === 'missing-closing-record')) return true;
  if (wholes.some(({ status, firstReceivedAt }) => status === 'incomplete' && nowMs - firstReceivedAt < PARTS_MS)) {
    return true;
  }

  const records = await rows.get('records', epoch);
  const carried = new Set(records?.view.priorClosings?.find((cut) => cut.epoch === epoch - 1)?.keep);
  const isAway = ({ client, clock }: ClockId) => clock >= Y.getState(doc.store, client);
  const edits: readonly MissingClocks[] = [
    ...inbox.filter(({ reason, whole }) => reason === 'ready' && !whole),
    ...wholes.filter(({ status }) => status === 'waiting'),
  ];
  for (const { missing = [] } of edits) {
    const away = missing.filter(isAway);
    if (away.length === 0) return true;
    for (const { client } of carried.size > 0 ? away : []) {
      const owner = await rows.get('clients', client);
      if (owner && carried.has(owner.devicePrefix)) return true;
    }
  }
  return false;
}
