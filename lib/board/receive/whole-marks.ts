import type { WholeRow } from '../store/received-rows.ts';
import type { BoardRows } from '../store/rows.ts';

/*
 * An edit in several parts leaves a mark once it is dealt with, since more of its parts may come: a relay was slow, or a sending was cut short
 * and the edit signed anew.
 */

const MOST_MARKS = 1024;
const TAKEN = 'covered';

/** Whether the edit is in the document. */
export const isTaken = (whole: WholeRow | undefined): boolean => whole?.status === 'refused' && whole.reason === TAKEN;

export const markTaken = (rows: BoardRows, edit: WholeRow, now: number): Promise<void> =>
  markRefused(rows, edit, TAKEN, now);

/** Has nothing more taken of the edit. */
export async function markRefused(rows: BoardRows, edit: WholeRow, reason: string, now: number): Promise<void> {
  const { missing: _missing, writes: _writes, ...whole } = edit;
  await rows.put('receiverWholes', { ...whole, status: 'refused', reason, partIds: [], firstReceivedAt: now });
  const marks = (await rows.all('receiverWholes')).filter(({ status }) => status === 'refused');
  const oldestFirst = marks.toSorted((a, b) => a.firstReceivedAt - b.firstReceivedAt || (a.sh < b.sh ? -1 : 1));
  for (const each of oldestFirst.slice(0, -MOST_MARKS)) await deleteWhole(rows, each);
}

/** The document is another one now, and may lack edits that the last one had. */
export async function forgetTaken(rows: BoardRows): Promise<void> {
  for (const whole of await rows.all('receiverWholes')) if (isTaken(whole)) await deleteWhole(rows, whole);
}

export const deleteWhole = (rows: BoardRows, { epoch, stream, device, sh, of }: WholeRow): Promise<void> =>
  rows.delete('receiverWholes', epoch, stream, device, sh, of);
