import * as Y from 'yjs';
import type { BoardTurn } from '../ports.ts';
import { voidedClocks } from '../receive/policy.ts';
import type { VoidedClocks } from '../receive/struct-graph.ts';
import { mergeHeldClosings } from '../repair/snapshot-policy.ts';
import type { SeenRow } from '../store/document-rows.ts';
import type { ClosingCut } from '../store/epoch-rows.ts';
import type { StoreName } from '../store/schema.ts';
import { checkDurableCut } from './durable-cut.ts';
import { ENTRY_STORES, enterCleanly, lastEntry } from './enter-cleanly.ts';

/** What the document is, beside what the present epoch begins with. */
export type CutResult =
  | { readonly status: 'none' }
  /** This device writes in the epoch now, and sends so many pieces of the one before again. */
  | { readonly status: 'entered'; readonly epoch: number; readonly resent: number }
  /** The document holds edits that do not count. */
  | { readonly status: 'contaminated'; readonly epoch: number; readonly voided: VoidedClocks }
  /** The document lacks edits that relays may still have. */
  | { readonly status: 'unread'; readonly epoch: number }
  /** Only a snapshot has the missing edits. */
  | { readonly status: 'gapped' | 'skipped'; readonly epoch: number };

export const CUT_STORES = [
  ...new Set<StoreName>([...ENTRY_STORES, 'clients', 'entered', 'records', 'seen']),
] as const satisfies readonly StoreName[];

/**
 * Compares the document with what the keeper says of it, and goes on in the new epoch when both are the same. When several epochs were left
 * before that, all of it must fit. `wasRead`: relays have given all that they hold of those.
 */
export async function recordEpochCut(
  turn: BoardTurn,
  { wasRead, nowMs }: { readonly wasRead: boolean; readonly nowMs: number },
): Promise<CutResult> {
  const { rows, counters, save } = turn;
  const { epochEntry: entry } = counters;
  if (!entry) return { status: 'none' };
  const { epoch } = entry;
  if (entry.status === 'skipped') return { status: 'skipped', epoch };
  const { isBelow, voided } = await compareWithCuts(turn);
  if (voided) return { status: 'contaminated', epoch, voided };
  if (!isBelow) return { status: 'entered', epoch, resent: await enterCleanly(turn, { epoch, nowMs }) };
  if (!wasRead && entry.status === 'pending') return { status: 'unread', epoch };

  const row = await rows.get('epochTransitions', epoch);
  if (entry.status !== 'gapped') {
    save({ epochEntry: { ...entry, status: 'gapped' } });
    const cut = { recordId: entry.recordId, status: 'gapped', reason: 'carried-work-missing' };
    if (row) await rows.put('epochTransitions', { ...row, cut });
  }
  return { status: 'gapped', epoch };
}

/** `voided` says from where on nothing counts, when the document holds anything of that. */
async function compareWithCuts(
  turn: BoardTurn,
): Promise<{ readonly isBelow: boolean; readonly voided?: VoidedClocks }> {
  const { rows, doc, counters } = turn;
  const { receiverGeneration } = counters;
  const before = await lastEntry(turn);
  const closings = mergeHeldClosings(await rows.all('records'));
  const docState = Y.decodeStateVector(Y.encodeStateVector(doc));
  const devicePrefixes = new Map((await rows.all('clients')).map((row) => [row.clientId, row.devicePrefix]));

  // every member has the edits that were there when the last epoch began
  const isNew = ({ clientId, hi }: SeenRow) => hi > (before.vector.get(clientId) ?? 0);
  const fresh = (await rows.all('seen')).filter(isNew);
  const named = new Set(closings.filter(({ epoch }) => epoch < before.epoch).flatMap(clientsOf));
  const unnamed = new Set<number>();
  let isBelow = false;
  let isBeyond = false;
  for (const cut of closings.filter(({ epoch }) => epoch >= before.epoch)) {
    // a member may also have written under an older key than the last one
    const counted = fresh.filter(({ epoch, clientId }) => epoch <= cut.epoch && !named.has(clientId));
    const seen = new Map(counted.map(({ clientId, hi }) => [clientId, hi]));
    // a device of which nothing is known was not carried on
    for (const client of seen.keys()) if (!devicePrefixes.has(client)) devicePrefixes.set(client, '');
    const recordId = '';
    const evidence = { cut: { ...cut, recordId }, gapEvidence: { recordId, receiverGeneration } };
    const check = checkDurableCut({ ...evidence, docState, seen, devicePrefixes, receiverGeneration });
    for (const client of clientsOf(cut)) named.add(client);
    for (const client of check.contaminated) if (!named.has(client)) unnamed.add(client);
    isBelow ||= check.gapped.length > 0;
    isBeyond ||= check.contaminated.length > 0;
  }
  if (!isBeyond) return { isBelow };
  const voided = new Map(voidedClocks({ priorClosings: closings }, await rows.all('voided')));
  for (const client of unnamed) {
    const from = before.vector.get(client) ?? 0;
    voided.set(client, Math.min(from, voided.get(client) ?? from));
  }
  return { isBelow, voided };
}

const clientsOf = ({ sv }: ClosingCut) => sv.map(([client]) => client);
