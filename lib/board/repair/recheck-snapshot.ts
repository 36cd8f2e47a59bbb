import * as Y from 'yjs';
import { wipe } from '../../crypto/bytes.ts';
import { messageOf } from '../../message-of.ts';
import { BOARD_SNAPSHOT_KIND, MAX_PARTS } from '../encoding/kinds.ts';
import type { StateVector } from '../encoding/state-vector.ts';
import type { BoardAnchor } from '../record/anchor.ts';
import { openSnapshotEnvelope } from '../snapshot/blob.ts';
import { groupSnapshotCandidates, type SnapshotCandidate } from '../snapshot/candidates.ts';
import { checkSnapshotAgainstCuts } from '../snapshot/check-state.ts';
import type { ReadSnapshot } from '../snapshot/read-snapshot.ts';
import { collectAuthenticatedParts, streamScope } from '../snapshot/stream-parts.ts';

/** A snapshot may not take the place of this device's document. */
export class ReloadSnapshotRefusedError extends Error {
  override readonly name = 'ReloadSnapshotRefusedError';
}

export type SnapshotToCheck = {
  readonly snapshot: ReadSnapshot;
  readonly anchor: BoardAnchor;
  /** Whole seconds. */
  readonly at: number;
  /** The keeper. Only snapshots by the keeper and by `person` count. */
  readonly keeper: string;
  readonly person: string;
  /** The cuts beyond which a snapshot may not go. */
  readonly cuts: readonly StateVector[];
  /** nor than this one, which it also reaches. */
  readonly repairing?: StateVector;
};

export type RecheckedSnapshot = {
  /** The document in the snapshot. The caller destroys it. */
  readonly doc: Y.Doc;
  readonly state: Uint8Array;
  readonly snapshotId: string;
  /** The device that made it. */
  readonly author: string;
};

/** What was read may have been read on another thread, and under keys that hold no more: here it is proved by those that do. */
export async function recheckReloadSnapshot(given: SnapshotToCheck): Promise<RecheckedSnapshot> {
  const { anchor, cuts, repairing = new Map() } = given;
  const candidate = authenticate(given);
  const state = candidate.state ?? (await openEnvelope(candidate, given.snapshot, anchor));
  const checked = checkSnapshotAgainstCuts(state, candidate, [...cuts, repairing]);
  if (!checked.ok) return refuse(checked.reason);
  const doc = checked.value;
  if ([...repairing].some(([client, clock]) => Y.getState(doc.store, client) < clock)) {
    doc.destroy();
    refuse('below the cut being repaired');
  }
  return { doc, state, snapshotId: candidate.eventId, author: candidate.device };
}

function authenticate({ snapshot, anchor, at, keeper, person }: SnapshotToCheck): SnapshotCandidate {
  const events = snapshot.parts.map((event) => ({ event, relays: [] }));
  if (events.length === 0 || events.length > MAX_PARTS.s) refuse('the snapshot has no parts');
  const expected = { ...streamScope(anchor, BOARD_SNAPSHOT_KIND), now: at };
  const parts = collectAuthenticatedParts(events, expected).flatMap((part) => (part.type === 's' ? [part] : []));
  wipe(expected.scope.key);
  if (parts.length < events.length) refuse('a part does not authenticate');
  const isTrusted = parts.every(({ participant }) => participant === keeper || participant === person);
  if (!isTrusted) refuse('a part is not by the keeper or this person');
  const [candidate, second] = groupSnapshotCandidates(parts, anchor.currentEpoch);
  if (!candidate || second || candidate.parts.length < parts.length) return refuse('the parts are not one snapshot');
  const fields = ['svh', 'dg', 'participant', 'device'] as const;
  if (fields.some((field) => candidate[field] !== snapshot[field])) refuse('the snapshot does not match its parts');
  return candidate;
}

async function openEnvelope(
  { blob }: SnapshotCandidate,
  { envelope }: ReadSnapshot,
  { boardId, currentEpoch, epochs }: BoardAnchor,
): Promise<Uint8Array> {
  const epoch = epochs.find(({ keys }) => keys.epoch === currentEpoch)?.keys;
  if (!blob || !epoch || envelope?.length !== blob.n) return refuse('the snapshot envelope is missing');
  try {
    return await openSnapshotEnvelope(envelope, blob.h, { boardId, epoch });
  } catch (error) {
    return refuse(messageOf(error));
  }
}

function refuse(reason: string): never {
  throw new ReloadSnapshotRefusedError(reason);
}
