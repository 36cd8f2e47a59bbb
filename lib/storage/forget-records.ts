import type { Clock } from '../flow/clock.ts';
import {
  type CopyDatabase,
  isFromBeforeForgetting,
  LAST_FORGETTING,
  numberAbove,
  setLastNumber,
} from './second-copy.ts';

/**
 * The name of a plain record that marks this browser for erasing. While it exists, everything that this origin keeps is being
 * removed. That takes many steps, and the program may end in the middle of them. So the mark is removed last.
 *
 * The engine writes `localStorage` to the disk late. After it was killed, the mark may be missing there, or still exist although
 * everything is removed. So the mark in the second copy counts.
 */
export const FORGETTING = 'quendle.forgetting';
/** A damaged mark causes nothing to be removed. */
export const IS_FORGETTING = '1';

export type KeptRecords = {
  readonly storage: () => Storage;
  readonly database: CopyDatabase;
  readonly clock: Clock;
};

/** `setMark` writes the mark to the storage, where other windows see it. It is called only once the mark is on the disk. */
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

/**
 * Whether the mark, and the records beside it, are only what the engine still had on the disk after everything had been
 * removed.
 */
export async function isForgottenAlready({ storage, database }: KeptRecords): Promise<boolean> {
  const copies = await database.read();
  return copies.get(FORGETTING)?.text !== IS_FORGETTING && isFromBeforeForgetting(storage(), copies);
}

/** Removes all records, and finally the mark. `removeKey` returns whether it could remove the key that opens them. */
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
