import { decodeCanonicalStateVector } from '../encoding/state-vector.ts';
import { boardScope } from '../keys/scope.ts';
import type { BoardAnchor } from '../record/anchor.ts';
import { checkBoardEvent, type ExpectedBoardEvent } from '../wire/check-event.ts';
import { type Checked, checked, must, mustPass, refuse } from '../wire/checked.ts';
import { BOARD_SNAPSHOT_KIND, BOARD_UPDATE_KIND, type PartedType } from '../wire/kinds.ts';
import { type ReadPart, reassembleParts } from '../wire/parts.ts';
import {
  checkWholeUpdate,
  type MemberNotePart,
  type PayloadSender,
  type Payloads,
  type SnapshotPayload,
  type UpdatePart,
} from '../wire/payloads.ts';
import { SnapshotWireError, type StoredEvent } from './stored-events.ts';

/** An event that brings a part of an edit, of a member's note or of a snapshot, with its sender. */
export type StreamPart<Type extends PartedType = PartedType> = {
  [Each in Type]: StoredEvent & {
    readonly type: Each;
    readonly participant: string;
    readonly device: string;
    readonly payload: Payloads[Each];
  };
}[Type];

export type InlinePart = SnapshotPayload & { readonly kind: 'inline' };

const STREAMS = { [BOARD_UPDATE_KIND]: 'update', [BOARD_SNAPSHOT_KIND]: 'pointer' } as const;

/** What holds for every event in one of the streams of the board's current epoch. */
export function streamScope(anchor: BoardAnchor, kind: keyof typeof STREAMS): Omit<ExpectedBoardEvent, 'now'> {
  const { boardId, currentEpoch, epochs } = anchor;
  const held = epochs.find(({ keys }) => keys.epoch === currentEpoch);
  if (!held) throw new SnapshotWireError(`${currentEpoch === 0 ? 'epoch-zero' : 'current epoch'} key is absent`);
  const { keys, rekeyCreatedAt } = held;
  if (currentEpoch > 0 && rekeyCreatedAt === undefined) {
    throw new SnapshotWireError('current epoch rekey time is absent');
  }
  return { kind, boardId, epoch: keys, rekeyCreatedAt, scope: boardScope(keys, boardId, STREAMS[kind]) };
}

/** Null for all but parts by members. Those that are dated ahead wait until they come again. */
export function authenticateStreamEvent(stored: StoredEvent, expected: ExpectedBoardEvent): StreamPart | null {
  const event = checkBoardEvent(stored.event, expected);
  if (event.status !== 'accepted') return null;
  const { type, participant, device, payload } = event;
  // a part's own type says which payload it has
  return type === 'u' || type === 'm' || type === 's'
    ? ({ ...stored, type, participant, device, payload } as StreamPart)
    : null;
}

/** Each part once, with all relays that gave it. */
export function collectAuthenticatedParts(
  events: readonly StoredEvent[],
  expected: ExpectedBoardEvent,
): readonly StreamPart[] {
  const parts = new Map<string, StreamPart>();
  for (const stored of events) {
    const known = parts.get(stored.event.id);
    const part = known
      ? { ...known, relays: [...new Set([...known.relays, ...stored.relays])] }
      : authenticateStreamEvent(stored, expected);
    if (part) parts.set(stored.event.id, part);
  }
  return [...parts.values()];
}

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
