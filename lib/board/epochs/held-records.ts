import { openHeldRecords } from '../record/installed-record.ts';
import type { VerifiedRecord } from '../record/verify-record.ts';
import type { BoardRows } from '../store/rows.ts';

/** All records that this device has stored, of each epoch that it holds. Needs the stores `epochs` and `records`. */
export async function readHeldRecords(
  rows: BoardRows,
  isWanted: (epoch: number) => boolean = () => true,
): Promise<readonly VerifiedRecord[]> {
  const stored = new Map((await rows.all('records')).map((row) => [row.epoch, row]));
  return (await rows.all('epochs')).flatMap((each) => {
    const row = isWanted(each.epoch) ? stored.get(each.epoch) : undefined;
    return row ? [...openHeldRecords(row, each)] : [];
  });
}
