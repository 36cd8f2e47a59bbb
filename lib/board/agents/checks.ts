import { toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';

/** Throws the sentence for the person unless the condition holds. */
export function demand(holds: boolean, message: string): asserts holds {
  if (!holds) throw new Error(message);
}

const IDENTIFIER = /^[\w-]{1,80}$/;

/** Whether the value can be the id of a board, card or column, whichever program made it. */
export const isIdentifier = (value: unknown): value is string => typeof value === 'string' && IDENTIFIER.test(value);

/** Whether the value is a text of at most so many UTF-16 code units. */
export const isText = (value: unknown, most: number): value is string =>
  typeof value === 'string' && value.length <= most;

export const isWords = (value: unknown, most: number): value is string => isText(value, most) && value.trim() !== '';

/** The hash of a record as JSON, so the order of its members counts. */
export const recordHash = (record: unknown): string => toHex(sha256(JSON.stringify(record)));
