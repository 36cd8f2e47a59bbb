const HEX_KEY = /^[0-9a-f]{64}$/;
const HEX_KEY_IN_ANY_CASE = /^[0-9a-f]{64}$/i;
const LONGEST_MESSAGE_ID = 128;

/** A plain object, also one that comes from another window of the program. */
export function isRecord(value: unknown): value is Readonly<Record<string, unknown>> {
  if (typeof value !== 'object' || value === null) return false;
  const prototype = Object.getPrototypeOf(value);
  return prototype === null || Object.getPrototypeOf(prototype) === null;
}

/** Whether the object has no members but these. */
export const hasOnly = (value: object, names: readonly string[]): boolean =>
  Object.keys(value).every((name) => names.includes(name));

/** Whether the object has all these members and no others. */
export const hasExactly = (value: object, names: readonly string[]): boolean =>
  Object.keys(value).length === names.length && hasOnly(value, names);

/** A key, hash or identifier of 32 bytes as hex text in lower case, which is how events and this program write it. */
export const isHexKey = (value: unknown): value is string => typeof value === 'string' && HEX_KEY.test(value);

/** The same for texts in which other programs may write capitals. Compare such keys with `hexEquals`. */
export const isHexKeyInAnyCase = (value: unknown): value is string =>
  typeof value === 'string' && HEX_KEY_IN_ANY_CASE.test(value);

/** Accepts capitals as well and returns the key in lower case. Null for anything else. */
export const readHexKey = (value: unknown): string | null => (isHexKeyInAnyCase(value) ? value.toLowerCase() : null);

export const isMessageId = (value: unknown): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= LONGEST_MESSAGE_ID;

export const isFiniteNumber = (value: unknown): value is number => Number.isFinite(value);

/** A whole number that JavaScript holds exactly. It may be negative. */
export const isWholeNumber = (value: unknown): value is number => Number.isSafeInteger(value);

export const isPositiveInteger = (value: unknown): value is number => isWholeNumber(value) && value > 0;
