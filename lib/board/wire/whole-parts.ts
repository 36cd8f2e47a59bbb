import { decodeCanonicalStateVector } from '../encoding/state-vector.ts';
import { type Checked, checked, must, mustPass, refuse } from './checked.ts';
import { type ReadPart, reassembleParts } from './parts.ts';
import {
  checkWholeUpdate,
  type MemberNotePart,
  type PayloadSender,
  type SnapshotPayload,
  type UpdatePart,
} from './payloads.ts';

export type InlinePart = SnapshotPayload & { readonly kind: 'inline' };

/** Each of these gives what the parts say of the whole, and the whole in place of a part. */
export const reassembleUpdateParts = (
  parts: readonly (UpdatePart & { readonly device: string })[],
  sender: Pick<PayloadSender, 'boardId' | 'device'>,
): Checked<UpdatePart> =>
  checked(() => {
    const areBySender = parts.every(({ device }) => device === sender.device);
    must(areBySender, 'part device differs from the whole sender');
    const { k, sh, of } = agreed(parts, ['sh', 'k']);
    const yBytes = mustPass(reassembleParts(parts, sh));
    return { k, sh, i: 0, of, yBytes, ranges: mustPass(checkWholeUpdate(yBytes, { k, sh }, sender)) };
  });

export const reassembleMemberNoteParts = (parts: readonly MemberNotePart[]): Checked<MemberNotePart> =>
  checked(() => {
    const { sh, dg, name, of } = agreed(parts, ['sh', 'dg', 'name']);
    const yBytes = mustPass(reassembleParts(parts, sh));
    const vector = decodeCanonicalStateVector(yBytes);
    if (!vector.ok) return refuse(`canonical state vector: ${vector.reason}`);
    return { sh, dg, i: 0, of, yBytes, ...(name !== undefined && { name }), stateVector: vector.entries };
  });

export const reassembleSnapshotParts = (parts: readonly InlinePart[]): Checked<InlinePart> =>
  checked(() => {
    const { sh, svh, dg, of } = agreed(parts, ['sh', 'svh', 'dg']);
    return { kind: 'inline', svh, dg, sh, i: 0, of, yBytes: mustPass(reassembleParts(parts, sh)) };
  });

/** The first part, when the others say the same of the whole. */
function agreed<Part extends ReadPart>(parts: readonly Part[], fields: readonly (keyof Part & string)[]): Part {
  const [first] = parts;
  if (!first) return refuse('no parts supplied');
  for (const field of fields) {
    const isSame = parts.every((part) => JSON.stringify(part[field]) === JSON.stringify(first[field]));
    must(isSame, `parts disagree on ${field}`);
  }
  return first;
}
