import { isHexKey } from '../../check.ts';
import { toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { BOARD_SNAPSHOT_KIND, BOARD_UPDATE_KIND, MAX_PART_BYTES, MAX_PARTS } from '../encoding/kinds.ts';
import { type PartsSigner, signParts, type UnsentPart } from '../send/sign-parts.ts';
import { memberNotePayload, snapshotPayload } from '../wire/build-payloads.ts';
import { splitIntoParts } from '../wire/parts.ts';
import { checkPayload } from '../wire/payloads.ts';
import type { SnapshotReference } from './blob.ts';
import { checkSnapshotState, MAX_STATE_BYTES } from './check-state.ts';

export class MemberNoteTooLargeError extends Error {
  override readonly name = 'MemberNoteTooLargeError';

  constructor() {
    super('Member note exceeds four parts');
  }
}

/** What a device has of the board. */
export type BoardMarks = {
  readonly stateVector: Uint8Array;
  /** The digest of the content. */
  readonly dg: string;
  /** The name under which the person is shown. */
  readonly name?: string | undefined;
};

export type SnapshotToSign = BoardMarks & {
  readonly state: Uint8Array;
  readonly svh: string;
  /** Where it lies, when it is not to travel in the events themselves. */
  readonly blob?: SnapshotReference | undefined;
};

const MAX_NOTE_BYTES = MAX_PART_BYTES * MAX_PARTS.m;
const MAX_INLINE_BYTES = MAX_PART_BYTES * MAX_PARTS.s;

const NOTES = { kind: BOARD_UPDATE_KIND, scope: 'update', type: 'm', what: 'member note' } as const;
const SNAPSHOTS = { kind: BOARD_SNAPSHOT_KIND, scope: 'pointer', type: 's', what: 'snapshot' } as const;

export function signMemberNote(signer: PartsSigner, { stateVector, dg, name }: BoardMarks): readonly UnsentPart[] {
  if (stateVector.length === 0) throw new Error('Invalid member note state vector');
  if (stateVector.length > MAX_NOTE_BYTES) throw new MemberNoteTooLargeError();
  if (!isHexKey(dg)) throw new Error('Invalid member note digest');
  const sh = toHex(sha256(stateVector));
  const parts = splitIntoParts(stateVector, MAX_PARTS.m);
  return signParts(
    signer,
    NOTES,
    parts.map((part) => memberNotePayload(sh, dg, part, name)),
  );
}

/** Signs a snapshot, and the note on its content. Throws for a snapshot that no device could read. */
export function signCheckedSnapshot(signer: PartsSigner, snapshot: SnapshotToSign) {
  const { state, stateVector, svh, dg, blob, name } = snapshot;
  const mostBytes = blob ? MAX_STATE_BYTES : MAX_INLINE_BYTES;
  if (state.length > mostBytes || stateVector.length > MAX_NOTE_BYTES) {
    throw new Error('Snapshot or member note exceeds inline bound');
  }
  if (toHex(sha256(stateVector)) !== svh) throw new Error('State vector hash changed');
  const checked = checkSnapshotState(state, { svh, dg });
  if (!checked.ok) throw new Error(`Snapshot state changed: ${checked.reason}`);
  checked.value.destroy();
  const marks = snapshotPayload(svh, dg);
  const payloads = blob ? [referencePayload(marks, blob, signer)] : inlinePayloads(marks, state);
  return {
    snapshot: signParts(signer, SNAPSHOTS, payloads),
    note: signMemberNote(signer, { stateVector, dg, name }),
  };
}

type Marks = ReturnType<typeof snapshotPayload>;

function inlinePayloads({ svh, dg }: Marks, state: Uint8Array): readonly object[] {
  const sh = toHex(sha256(state));
  return splitIntoParts(state, MAX_PARTS.s).map(({ i, of, y }) => ({ svh, dg, sh, i, of, y }));
}

function referencePayload({ svh, dg }: Marks, { h, n, srv }: SnapshotReference, { activity }: PartsSigner): object {
  const payload = { svh, dg, h, n, srv };
  const { boardId, device } = activity;
  if (!checkPayload('s', payload, { boardId, device, participant: activity.credential.pubkey }).ok) {
    throw new Error('Invalid snapshot blob reference');
  }
  return payload;
}
