import type { VoidedClocks } from '../receive/struct-graph.ts';
import type { ClientRow, SeenRow } from '../store/document-rows.ts';
import type { ClosingCut } from '../store/epoch-rows.ts';
import type { ClockId } from '../store/received-rows.ts';

export type DeadEditsNeeds = {
  readonly voided: VoidedClocks;
  readonly cuts: readonly ClosingCut[];
  /** How far each client id had come in each epoch, and whose it is. */
  readonly seen: readonly SeenRow[];
  readonly clients: readonly ClientRow[];
};

/** Tells which edits do not count: they build on a voided one, or came after their epoch had been closed. */
export function createDeadCheck({ voided, cuts, seen, clients }: DeadEditsNeeds): (id: ClockId) => boolean {
  const prefixes = new Map(clients.map(({ clientId, devicePrefix }) => [clientId, devicePrefix]));
  const byEpoch = seen.toSorted((a, b) => a.epoch - b.epoch);
  const vectors = cuts.map(({ epoch, keep, sv }) => ({ epoch, keep: new Set(keep), sv: new Map(sv) }));

  return ({ client, clock }) => {
    if (clock >= (voided.get(client) ?? Number.POSITIVE_INFINITY)) return true;
    return vectors.some(({ epoch, keep, sv }) => {
      const end = sv.get(client);
      if (end !== undefined) return clock >= end;
      const writtenIn = byEpoch.find(({ clientId, hi }) => clientId === client && clock < hi)?.epoch;
      return writtenIn === epoch && !keep.has(prefixes.get(client) ?? '');
    });
  };
}
