import { toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';

/** Throws the sentence for the person. */
export function demand(holds: boolean, message: string): asserts holds {
  if (!holds) throw new Error(message);
}

const IDENTIFIER = /^[\w-]{1,80}$/;

/** Of a board, card or column, whoever made it. */
export const isIdentifier = (value: unknown): value is string => typeof value === 'string' && IDENTIFIER.test(value);

/** In UTF-16 code units. */
export const isText = (value: unknown, most: number): value is string =>
  typeof value === 'string' && value.length <= most;

export const isWords = (value: unknown, most: number): value is string => isText(value, most) && value.trim() !== '';

/** Of a record as JSON, so the order of its members counts. */
export const recordHash = (record: unknown): string => toHex(sha256(JSON.stringify(record)));
