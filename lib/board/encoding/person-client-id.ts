import { randomBytes } from '../../crypto/bytes.ts';

/**
 * On the board of a room, members write under ids that begin with the first digits of their key. Changes there say nothing else about their
 * writers, because members also send each other's changes again.
 */

const RANDOM_BITS = 32;
const KEY_DIGITS = 5;
/** Ids that the library chooses have 32 bits, those of members 52. */
const FIRST_MENDING_ID = 2 ** (RANDOM_BITS + KEY_DIGITS * 4);
const MENDING_BITS = 20;

const beginningOf = (person: string): number => Number.parseInt(person.slice(0, KEY_DIGITS), 16);

const randomBelow = (bits: number): number => new DataView(randomBytes(4).buffer).getUint32(0) % 2 ** bits;

/** A new id for a window in which the person writes. */
export const createPersonClientId = (person: string): number =>
  beginningOf(person) * 2 ** RANDOM_BITS + randomBelow(RANDOM_BITS);

export const isClientOf = (person: string, client: number): boolean =>
  Math.floor(client / 2 ** RANDOM_BITS) === beginningOf(person);

/**
 * An id for what is written without a look at the board. Of such changes to one entry, the one with the highest id counts. Null when there
 * is none above the highest one there.
 */
export function createMendingClientId(highest = 0): number | null {
  const id = Math.max(FIRST_MENDING_ID, highest) + 1 + randomBelow(MENDING_BITS);
  return Number.isSafeInteger(id) ? id : null;
}

export const isMendingId = (client: number): boolean => client > FIRST_MENDING_ID;
