import type { BoardHold, BoardTurn } from '../ports.ts';
import type { BoardAnchor } from '../record/anchor.ts';
import { readCarriedOwners } from '../record/carried.ts';
import { classifyRecordChange } from '../record/history.ts';
import { resolveRecords, type VerifiedRecord, verifyRecord } from '../record/verify-record.ts';
import type { HeldRecord } from '../store/epoch-rows.ts';
import { readHeldRecords } from './held-records.ts';

/** Decides whether newer records of the present epoch keep this device from sending. Needs `JOURNAL_STORES`. */
export async function judgeRecordNews({ rows }: BoardTurn, news: readonly HeldRecord[]): Promise<BoardHold | null> {
  const receiverAnchor = (await rows.get('boards'))?.receiverAnchor;
  if (!receiverAnchor) return null;
  const epochs = await rows.all('epochs');
  const anchor = { ...receiverAnchor, epochs };
  const installed = await readHeldRecords(rows);
  const carried = await readCarriedOwners(rows, anchor.boardId, [anchor.currentEpoch]);

  const seen: VerifiedRecord[] = [];
  for (const record of news) {
    // a record that is dated ahead holds this device as well: others may follow it already
    const judged = verifyRecord(record, { anchor, carried, now: record.event.created_at });
    if (!judged.ok) return { reason: 'record-unsupported', field: 'its form' };
    seen.push(judged.value);
  }
  const before = currentOf(installed, anchor);
  const after = currentOf([...installed, ...seen], anchor);
  if (!before || !after || before.event.id === after.event.id) return null;
  const change = classifyRecordChange(before.body, after.body);
  return change.kind === 'unsupported'
    ? { reason: 'record-unsupported', field: change.field }
    : { reason: 'record-change' };
}

function currentOf(records: readonly VerifiedRecord[], anchor: BoardAnchor): VerifiedRecord | undefined {
  const currentId = resolveRecords(records, anchor).epochs.at(-1)?.currentId;
  return records.find(({ event }) => event.id === currentId);
}
