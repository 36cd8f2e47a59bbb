import { MAX_PART_BYTES } from '../encoding/kinds.ts';
import type { SignedPart } from '../store/sent-rows.ts';
import { isOwnEdit, isSendable, mergeEdits, type OwnEditRow } from './batches.ts';
import type { SenderTurn, SigningKeys } from './sender-turn.ts';
import { archiveParts, signAnew } from './variants.ts';

export type MissedEdits = {
  readonly parts: readonly SignedPart[];
  /** The last of them, as numbered in `docUpdates`. */
  readonly through: number;
};

/**
 * Signs the next edits of this device that a relay missed while it was away, as one edit of a few kilobytes. Without this, an edit that
 * only one relay took would be lost when that one closes down. No person waits for it, so nothing of it is kept: when it does not arrive,
 * it is signed once more.
 */
export async function signMissedEdits(turn: SenderTurn, relay: string, keys: SigningKeys): Promise<MissedEdits | null> {
  const { rows, counters } = turn;
  const health = await rows.get('relays', relay);
  if (!health?.counting || !health.missed) return null;
  const { from, through } = health.missed;
  const missed = (await rows.after('docUpdates', from - 1)).filter(isOwnEdit);
  const sendable = missed.filter((row) => row.seq <= through && isSendable(row, counters));
  if (sendable.length === 0) {
    await recordMissedEdits(turn, relay, through);
    return null;
  }
  const { edits, bytes, k } = mergeEdits(sendable, MAX_PART_BYTES);
  const parts = await signAnew(turn, { bytes, k }, keys);
  await archiveParts(turn, parts);
  await notePublication(turn, edits, relay, parts);
  return { parts, through: edits.at(-1)?.seq ?? through };
}

/** Whether they have to be sent once more may depend on the date that they have there: see `resendMisdated`. */
async function notePublication(
  { rows, activity: { epoch }, counters, save }: SenderTurn,
  edits: readonly OwnEditRow[],
  relay: string,
  parts: readonly SignedPart[],
): Promise<void> {
  const batchId = `missed ${relay}`;
  const createdAt = parts[0]?.createdAt ?? 0;
  const publication = { batchId, epoch, eventIds: parts.map(({ eventId }) => eventId), createdAt };
  for (const row of edits) {
    const others = row.publications?.filter((each) => each.batchId !== batchId) ?? [];
    await rows.put('docUpdates', { ...row, publications: [...others, publication] });
  }
  if (createdAt > (counters.lastEditAt ?? 0)) save({ lastEditAt: createdAt });
}

/** The relay has them now, or will never take them. */
export async function recordMissedEdits({ rows }: SenderTurn, relay: string, through: number): Promise<void> {
  const health = await rows.get('relays', relay);
  if (!health?.missed) return;
  const { missed, ...others } = health;
  await rows.put('relays', missed.through > through ? { ...health, missed: { ...missed, from: through + 1 } } : others);
}
