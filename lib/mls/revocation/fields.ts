import { isHexKey, isWholeNumber } from '../../check.ts';
import { LONGEST_URL } from '../../nostr/relay-url.ts';
import { areDistinct, listOf } from '../formats/shape.ts';

/** The fields of records about lost devices. */

/** A week: as long as a request may be answered. */
export const REVOCATION_REQUEST_LIFETIME = 604_800;

const MOST_PLACES = 64;
const LONGEST_LABEL = 120;
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are what a label may not hold
const CONTROL = /[\u0000-\u001f\u007f]/;

/** Whether the value is a time in whole seconds, or another number that counts up. */
export const isTime = (value: unknown): value is number => isWholeNumber(value) && value >= 0;

export const isTimeUpTo =
  (latest: number) =>
  (value: unknown): value is number =>
    isTime(value) && value <= latest;

const isKeyList = listOf(MOST_PLACES, isHexKey);

/** Whether the value lists groups or home boxes: at least one, and none twice. */
export const arePlaces = (value: unknown): value is readonly string[] =>
  isKeyList(value) && (value as string[]).length > 0 && areDistinct(value as string[]);

/** Whether the places are also sorted. Records sort them, so that two lists can be compared. */
export const areSortedPlaces = (value: unknown): value is readonly string[] => arePlaces(value) && isAscending(value);

/** Each text comes after the one before it, and none twice. */
export const isAscending = (texts: readonly string[]): boolean =>
  texts.every((text, at) => at === 0 || text > (texts[at - 1] as string));

export const isOneOf =
  (...known: readonly unknown[]) =>
  (value: unknown): boolean =>
    known.includes(value);

/** Whether the value is the address of a relay in its one text. */
export function isSocketAddress(value: unknown): value is string {
  if (typeof value !== 'string' || value.length > LONGEST_URL || !/^wss?:\/\//.test(value)) return false;
  if (!URL.canParse(value)) return false;
  const { href, username, password, hash } = new URL(value);
  return href === value && !username && !password && !hash;
}

export const isRoomLabel = (value: unknown): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= LONGEST_LABEL && !CONTROL.test(value);
