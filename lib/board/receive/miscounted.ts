import type { BoardTurn } from '../ports.ts';
import type { StoreName } from '../store/schema.ts';
import { deleteWhole } from './whole-marks.ts';

export const MISCOUNTED_STORES = ['cursors', 'receiverWholes', 'signed'] as const satisfies readonly StoreName[];

/** Earlier versions refused an edit for good, and wrote this, when one of its parts had been signed twice. */
const MISCOUNTED = 'multipart index repeats with different signed bytes';

/**
 * Has edits looked at again that an earlier version refused by mistake. Their marks go after a week, and their parts stay refused: so all
 * refused parts are looked at again when relays are read in full anyway.
 */
export async function forgetMiscounted({ rows }: BoardTurn, isFull: boolean): Promise<void> {
  const marks = (await rows.all('receiverWholes')).filter(({ reason }) => reason === MISCOUNTED);
  if (marks.length === 0 && !isFull) return;
  for (const mark of marks) await deleteWhole(rows, mark);
  for (const row of await rows.all('signed')) {
    const isRefusedPart = row.origin === 'remote' && row.status === 'refused' && !row.judgement;
    if (isRefusedPart) await rows.delete('signed', row.eventId);
  }
  if (marks.length > 0) await rows.deleteAll('cursors');
}
