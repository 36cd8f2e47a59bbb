import type { StateVector } from '../encoding/state-vector.ts';
import type { ClosingCut } from '../store/epoch-rows.ts';

/** What this device holds of an epoch that has ended, beside how far edits count in it. */
export type CutCheck = {
  /** The cut in the record that began the next epoch. */
  readonly cut: ClosingCut & { readonly recordId: string };
  readonly docState: StateVector;
  /** How far each client id came in the epoch. */
  readonly seen: StateVector;
  /** The beginning of the key of the device that writes under a client id. */
  readonly devicePrefixes: ReadonlyMap<number, string>;
  readonly receiverGeneration: number;
  /** The record and the generation under which the epoch was read to its end: edits that are missing then are lost. */
  readonly gapEvidence?: { readonly recordId: string; readonly receiverGeneration: number } | undefined;
};

export type CutVerdict = {
  /** "contaminated": the document holds edits that don't count. "gapped": it lacks some that do. "pending": some may still be missing. */
  readonly status: 'clean' | 'pending' | 'gapped' | 'contaminated' | 'invalid';
  readonly contaminated: readonly number[];
  readonly gapped: readonly number[];
  /** Client ids whose writers this device does not know. */
  readonly unknownClients: readonly number[];
  readonly lowerBoundChecked: boolean;
};

export function checkDurableCut(check: CutCheck): CutVerdict {
  const { cut, docState, seen, devicePrefixes, receiverGeneration, gapEvidence } = check;
  const limits = new Map(cut.sv);
  const lowerBoundChecked =
    gapEvidence?.recordId === cut.recordId && gapEvidence.receiverGeneration === receiverGeneration;

  const unknownClients = [...seen.keys()].filter((client) => !devicePrefixes.has(client));
  const isBeyond = ([client, clock]: readonly [number, number]) => {
    const prefix = devicePrefixes.get(client);
    return prefix !== undefined && !cut.keep.includes(prefix) && clock > (limits.get(client) ?? 0);
  };
  const stateOf = (client: number) => docState.get(client) ?? 0;
  const contaminated = [
    ...[...seen].filter(isBeyond),
    ...cut.sv.filter(([client, clock]) => stateOf(client) > clock),
  ].map(([client]) => client);
  const gapped = lowerBoundChecked ? cut.sv.filter(([client, clock]) => stateOf(client) < clock) : [];

  const found = {
    contaminated: sorted(contaminated),
    gapped: sorted(gapped.map(([client]) => client)),
    unknownClients: sorted(unknownClients),
    lowerBoundChecked,
  };
  return { status: statusOf(found), ...found };
}

function statusOf({ contaminated, gapped, unknownClients, lowerBoundChecked }: Omit<CutVerdict, 'status'>) {
  if (unknownClients.length > 0) return 'invalid';
  if (contaminated.length > 0) return 'contaminated';
  if (gapped.length > 0) return 'gapped';
  return lowerBoundChecked ? 'clean' : 'pending';
}

const sorted = (clients: readonly number[]) => [...new Set(clients)].sort((a, b) => a - b);
