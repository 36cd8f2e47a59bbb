import type { PartsSigner, UnsentPart } from '../send/sign-parts.ts';
import type { SnapshotReference } from './blob.ts';
import { describeState } from './check-state.ts';
import { signCheckedSnapshot, signMemberNote } from './sign-snapshot.ts';

export type StateToSign = {
  readonly signer: PartsSigner;
  readonly state: Uint8Array;
  /** A snapshot comes with a note of its own. */
  readonly what: 'note' | 'snapshot';
  /** Where the snapshot lies, when it is not to travel in the events themselves. */
  readonly blob?: SnapshotReference | undefined;
};

export type SignedState = {
  /** The hash of the state vector. */
  readonly svh: string;
  readonly snapshot: readonly UnsentPart[];
  readonly note: readonly UnsentPart[];
};

/** Signs what a board holds. Takes most of a second for a large one. */
export function signState({ signer, state, what, blob }: StateToSign): SignedState {
  const marks = describeState(state);
  const { svh } = marks;
  if (what === 'note') return { svh, snapshot: [], note: signMemberNote(signer, marks) };
  const { stateVector, dg } = marks;
  return { svh, ...signCheckedSnapshot(signer, { state, stateVector, svh, dg, blob }) };
}
