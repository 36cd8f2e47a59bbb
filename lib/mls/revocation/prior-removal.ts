import { toHex, utf8 } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import type { PendingAdd } from '../rooms/pending-adds.ts';
import { mustFit } from './ensure.ts';
import type { PriorAddRemovalProof } from './keeper-approval.ts';
import type { RemovalEntry } from './membership-journal.ts';
import { decodeRemoval } from './removal.ts';

/** The removal that a proof names, and what the proof has to fit. */
type ProvenRemoval = {
  readonly session: string;
  readonly add: PendingAdd;
  readonly removal: RemovalEntry | undefined;
  /** The removal may not be younger. Whole seconds. */
  readonly at: number;
};

/** Freezes a removal for an approval, as it stands now. Later changes of it would no longer fit the proof. */
export function priorAddRemovalProof(removal: RemovalEntry, { readback }: PendingAdd): PriorAddRemovalProof {
  mustFit(readback, 'Prior Add closure lost its authenticated readback');
  const { operation, session, kind, target, compromised, createdAt, attempts, failure, journal } = removal;
  const record = [operation, session, kind, target, compromised, createdAt, attempts, failure, journal];
  return {
    operation,
    recordDigest: digestOf('quendle/qmls-prior-add-removal/v1', [...record, removal.request ?? null]),
    readbackDigest: digestOf('quendle/qmls-prior-add-readback/v1', [
      readback.kind,
      readback.generation,
      readback.envelopeHash,
    ]),
  };
}

const digestOf = (label: string, values: readonly unknown[]): string =>
  toHex(sha256(utf8(label + JSON.stringify(values))));

/** Whether the removal has changed the group's keys. Throws when it is not the one that was proven. */
export function priorAddRemovalCommitted(
  proof: PriorAddRemovalProof,
  { session, add, removal, at }: ProvenRemoval,
): boolean {
  const isNamed =
    removal?.operation === proof.operation &&
    removal.session === session &&
    removal.kind === 'device' &&
    removal.target === add.route.leafId &&
    removal.request === undefined &&
    removal.createdAt <= at;
  mustFit(isNamed, 'The frozen prior Add removal changed or disappeared');
  const { recordDigest, readbackDigest } = priorAddRemovalProof(removal, add);
  const isSame = recordDigest === proof.recordDigest && readbackDigest === proof.readbackDigest;
  mustFit(isSame, 'The frozen prior Add removal or readback changed');
  return decodeRemoval(removal).mls === 'Committed';
}

export function requirePriorAddRemovalCommitted(proof: PriorAddRemovalProof, proven: ProvenRemoval): void {
  const isCommitted = priorAddRemovalCommitted(proof, proven);
  mustFit(isCommitted, 'Prior Add removal is not the exact genuine Committed leaf removal');
}
