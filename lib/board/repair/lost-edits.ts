import type { StateVector } from '../encoding/state-vector.ts';
import type { BoardRelays } from '../ports.ts';
import { isOwnEdit, type OwnEditRow } from '../send/batches.ts';
import { countingRelays } from './lacked-events.ts';
import { type RepairNeeds, type RepairStep, repairTurn } from './needs.ts';

export type LostEditsNeeds = RepairNeeds & { readonly relays: Pick<BoardRelays, 'stored'> };

const STORES = ['docUpdates', 'outbox'] as const;

/** Relays give the events whole, so they are asked for a few at a time. */
const MOST_ASKED = 200;

/** "unknown": a relay that may have them does not answer. */
type LostEdits = 'none' | 'sent again' | 'unknown';

/**
 * Sends edits of this device once more that the keeper lacks and no relay has any longer: edits of others may build on them, and newcomers
 * begin with the keeper's board. `had` is the state vector of that.
 */
export async function sendLostEdits(needs: LostEditsNeeds, had: StateVector, signal: AbortSignal): Promise<LostEdits> {
  const { relays, clock } = needs;
  const { asked, counting } = await repairTurn(needs, STORES, async (step) => ({
    asked: chooseFirst(await readLacked(step, had)),
    counting: (await countingRelays(step.turn.rows, step.activity)).map(({ relay }) => relay),
  }));
  if (asked.length === 0) return 'none';
  const held = new Set<string>();
  const { eosed } = await relays.stored([{ ids: asked.flatMap(eventsOf) }], ({ id }) => void held.add(id), signal);
  // a relay that does not answer may have them
  const haveAllAnswered = counting.length > 0 && counting.every((relay) => eosed.includes(relay));
  if (!haveAllAnswered) return 'unknown';
  const isHeld = ({ publications = [] }: OwnEditRow) =>
    publications.some(({ eventIds }) => eventIds.every((id) => held.has(id)));
  const lost = new Set(asked.filter((edit) => !isHeld(edit)).map(({ seq }) => seq));
  if (lost.size === 0) return 'none';

  await repairTurn(needs, STORES, async (step) => {
    const { boardId, epoch } = step.activity;
    const edits = (await readLacked(step, had)).filter(({ seq }) => lost.has(seq));
    for (const { seq: docSeq, bytes, k, end: hi } of edits) {
      const own = { boardId, docSeq, bytes, k, hi, queuedAt: clock.nowMs(), hold: null, batchId: null };
      await step.turn.rows.outbox.add({ ...own, resend: { fromEpoch: epoch } });
    }
  });
  return 'sent again';
}

/** Edits that were sent in this epoch, the oldest first. */
async function readLacked({ turn, activity }: RepairStep, had: StateVector): Promise<readonly OwnEditRow[]> {
  const { rows, counters } = turn;
  const counted = counters.countedIdsByEpoch[activity.epoch] ?? [];
  const unsent = new Set((await rows.outbox.all()).map(({ docSeq }) => docSeq));
  return (await rows.all('docUpdates')).filter(isOwnEdit).filter(({ seq, k, clientId, end, foldedInto, ...edit }) => {
    const isSent = counted.includes(k) && Boolean(edit.publications?.length) && !unsent.has(seq);
    return isSent && foldedInto === undefined && end > (had.get(clientId) ?? 0);
  });
}

function chooseFirst(edits: readonly OwnEditRow[]): readonly OwnEditRow[] {
  let count = 0;
  const end = edits.findIndex((edit, index) => {
    count += eventsOf(edit).length;
    return index > 0 && count > MOST_ASKED;
  });
  return end === -1 ? edits : edits.slice(0, end);
}

const eventsOf = ({ publications = [] }: OwnEditRow): readonly string[] => [
  ...new Set(publications.flatMap(({ eventIds }) => eventIds)),
];
