import type { Clock } from '../flow/clock.ts';
import {
  type CopyDatabase,
  isFromBeforeForgetting,
  LAST_FORGETTING,
  numberAbove,
  setLastNumber,
} from './second-copy.ts';

/**
 * Lies in the clear, and outlives everything else: as long as it is there, all that this origin keeps is being removed. That takes
 * many steps, and the program may end in the middle of them.
 *
 * The engine writes `localStorage` late. After it was killed, the mark may be missing there, or still be there although all is done.
 * So what the second copy says of it counts.
 */
export const FORGETTING = 'quendle.forgetting';
/** Nothing is removed for a mark that was damaged. */
export const IS_FORGETTING = '1';

export type KeptRecords = {
  readonly storage: () => Storage;
  readonly database: CopyDatabase;
  readonly clock: Clock;
};

/** `setMark` puts the mark into the storage, where other windows hear of it: only once it is on the disk. */
export async function markForgetting({ storage, database, clock }: KeptRecords, setMark: () => void): Promise<void> {
  const number = numberAbove(storage(), await database.read(), clock);
  await database.write(new Map([[FORGETTING, { text: IS_FORGETTING, number }]]));
  try {
    setMark();
  } catch (error) {
    await database.forget(new Map([[FORGETTING, { text: null, number }]]));
    throw error;
  }
  setLastNumber(storage(), number);
}

/** Whether the mark, and all that lies beside it, is what the engine still had on the disk when everything was gone. */
export async function isForgottenAlready({ storage, database }: KeptRecords): Promise<boolean> {
  const copies = await database.read();
  return copies.get(FORGETTING)?.text !== IS_FORGETTING && isFromBeforeForgetting(storage(), copies);
}

/** Removes all records, and in the end the mark. `removeKey` says whether it could remove what opens them. */
export async function forgetRecords(
  { storage, database, clock }: KeptRecords,
  removeKey: () => Promise<boolean>,
): Promise<boolean> {
  const number = numberAbove(storage(), await database.read(), clock);
  await database.replaceAll(new Map([[FORGETTING, { text: IS_FORGETTING, number }]]));
  for (const name of Object.keys(storage())) if (name !== FORGETTING) storage().removeItem(name);
  if (!(await removeKey())) return false;
  await database.replaceAll(new Map([[LAST_FORGETTING, { text: null, number: number + 1 }]]));
  storage().clear();
  return true;
}
