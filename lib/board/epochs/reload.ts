import * as Y from 'yjs';
import type { Attempt } from '../../flow/attempt.ts';
import { devicePrefix } from '../encoding/client-ids.ts';
import { canonicalStateVector } from '../encoding/state-vector.ts';
import type { BoardTurn } from '../ports.ts';
import { countingRelays } from '../repair/lacked-events.ts';
import { OWN_CLOCK, type RepairStep, repairTurn } from '../repair/needs.ts';
import { ReloadSnapshotRefusedError, recheckReloadSnapshot } from '../repair/recheck-snapshot.ts';
import { reconcilePeerSnapshot } from '../repair/reconcile.ts';
import { readSnapshotPolicy, vectorOf } from '../repair/snapshot-policy.ts';
import type { SnapshotReadInput } from '../snapshot/read-input.ts';
import type { ReadSnapshot, SnapshotReadOutcome } from '../snapshot/read-snapshot.ts';
import type { ClosingCut } from '../store/epoch-rows.ts';
import { lastEntry } from './enter-cleanly.ts';
import type { EntryNeeds } from './finish-entry.ts';
import { classifyUnlistedClients, derivedClientOwners } from './unlisted-clients.ts';

export type ReloadNeeds = EntryNeeds & {
  readSnapshot(input: SnapshotReadInput, signal: AbortSignal): Promise<SnapshotReadOutcome>;
};

export type ReloadResult =
  | { readonly status: 'installed' }
  /** `refused` says why the one that was found can't be taken. */
  | { readonly status: 'waiting-snapshot'; readonly refused?: string }
  | { readonly status: 'held'; readonly reason: 'incomplete-query' };

type Policy = Awaited<ReturnType<typeof readPolicy>>;

/**
 * Puts a snapshot of the present epoch in the place of the document, which lacks something that only that one has. This device makes its own
 * edits again that are not in it.
 */
export async function reloadFromSnapshot(attempt: Attempt, needs: ReloadNeeds): Promise<ReloadResult> {
  const { person, clock, readSnapshot, onRepair } = needs;
  const policy = await attempt.step(() =>
    repairTurn(needs, ['clients', 'entered', 'epochTransitions', 'registry'], readPolicy, OWN_CLOCK),
  );
  const { input, repairing } = policy;
  const outcome = await attempt.step(() => readSnapshot(input, attempt.signal));
  if (outcome.status === 'incomplete') return { status: 'held', reason: 'incomplete-query' };
  if (outcome.status !== 'found') return { status: 'waiting-snapshot' };
  try {
    const at = Math.floor(clock.nowMs() / 1000);
    await attempt.step(() => checkClients(outcome.snapshot, policy, { at, person: person.pubkey }));
    const how = { repairing: vectorOf(repairing) };
    const result = await attempt.step(() => reconcilePeerSnapshot(needs, outcome.snapshot, how));
    onRepair?.(result);
  } catch (error) {
    if (!(error instanceof ReloadSnapshotRefusedError)) throw error;
    return { status: 'waiting-snapshot', refused: error.message };
  }
  await attempt.step(() => needs.session.turn(['entered'], beginHere));
  return { status: 'installed' };
}

/** What came before counts as it is in the snapshot: some of that, this device has no records to judge by. */
async function beginHere({ rows, doc, counters, save }: BoardTurn): Promise<void> {
  const { boardId, epochEntry: entry } = counters;
  if (!entry) return;
  await rows.put('entered', { boardId, epoch: entry.epoch - 1, sv: canonicalStateVector(doc) });
  save({ epochEntry: { ...entry, status: 'pending' } });
}

async function readPolicy({ turn, activity, now }: RepairStep) {
  const { rows } = turn;
  const { keeper, anchor, cuts } = await readSnapshotPolicy(turn, activity);
  const { epoch, device, person, relays, servers } = activity;
  const repairing = cuts.find((cut) => cut.epoch === epoch - 1);
  if (!repairing) throw new Error('The closing record is not the one being repaired');
  const { gap } = (await rows.get('epochTransitions', epoch)) ?? {};
  const all: readonly ClosingCut[] = [
    ...cuts,
    ...(gap?.cuts ?? []).filter((cut) => !cuts.some((each) => each.epoch === cut.epoch)),
  ];
  const asVector = (cut: ClosingCut) => ({ epoch: cut.epoch, sv: vectorOf(cut) });
  const counting = await countingRelays(rows, activity);
  const input: SnapshotReadInput = {
    anchor,
    keeper,
    person,
    relays,
    counting: counting.map(({ relay }) => relay),
    servers,
    frozenCuts: all.map(asVector),
    repairCut: asVector(repairing),
    now,
  };
  const clients = await rows.all('clients');
  const devices = (await rows.all('registry')).map((entry) => entry.device);
  const judged = {
    listed: new Set(all.flatMap(({ sv }) => sv.map(([client]) => client))),
    known: new Map(clients.map((row) => [row.clientId, { prefix: row.devicePrefix, posted: row.postedEpochs }])),
    ownPrefix: devicePrefix(device),
    target: epoch,
    keep: repairing.keep,
    // a member who was let in again holds nothing from before
    gapFloor: gap?.skipped[0] ?? (anchor.firstHeldEpoch === epoch ? epoch : undefined),
  };
  return { input, repairing, judged, devices, entered: (await lastEntry(turn)).vector };
}

/** What the keeper has is what the epoch consists of. Another device of this person may not have noticed what no longer counts. */
async function checkClients(
  snapshot: ReadSnapshot,
  { input, repairing, judged, devices, entered }: Policy,
  { at, person }: { readonly at: number; readonly person: string },
): Promise<void> {
  const { anchor, keeper, frozenCuts } = input;
  if (snapshot.participant === keeper) return;
  const cuts = frozenCuts.map(({ sv }) => sv);
  const { doc } = await recheckReloadSnapshot({
    snapshot,
    anchor,
    at,
    keeper,
    person,
    cuts,
    repairing: vectorOf(repairing),
  });
  const state = [...Y.decodeStateVector(Y.encodeStateVector(doc))];
  const clients = state.filter(([client, clock]) => clock > (entered.get(client) ?? 0)).map(([client]) => client);
  doc.destroy();
  const derived = derivedClientOwners(anchor.boardId, devices, anchor.currentEpoch);
  const { contrary } = classifyUnlistedClients({ ...judged, derived, clients });
  if (contrary.length > 0) {
    throw new ReloadSnapshotRefusedError('the snapshot holds a client the closing record does not carry');
  }
}
