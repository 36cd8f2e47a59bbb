import { concatBytes, toHex, utf8 } from '../crypto/bytes.ts';
import { hmacSha256 } from '../crypto/hash.ts';
import { PASSWORD_WORD_LIST } from './word-list.ts';

/** Short codes that two people read to each other, to find out whether they have the same secret. */

const LIST = PASSWORD_WORD_LIST.split('\n');
const SHORTEST_SECRET = 16;
/** By the number of digits of a PIN: enough bytes to make all PINs nearly equally likely. */
const PIN_BYTES = [0, 2, 2, 3, 3, 3, 4, 4, 5, 5, 6] as const;

/** One word for every two bytes. */
export function wordsCode(bytes: Uint8Array, count: number): string {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  return Array.from({ length: count }, (_, index) => LIST[view.getUint16(index * 2) % LIST.length]).join(' ');
}

export function pinCode(bytes: Uint8Array, digits = 4): string {
  const needed = PIN_BYTES[digits];
  if (!needed) throw new Error('PIN digits must be an integer 1–10');
  const number = BigInt(`0x${toHex(firstOf(bytes, needed))}`);
  return `${number % 10n ** BigInt(digits)}`.padStart(digits, '0');
}

export const hexCode = (bytes: Uint8Array, length = 8): string =>
  toHex(firstOf(bytes, Math.ceil(length / 2))).slice(0, length);

function firstOf(bytes: Uint8Array, count: number): Uint8Array {
  if (bytes.length < count) throw new Error(`Not enough bytes: need ${count}, got ${bytes.length}`);
  return bytes.subarray(0, count);
}

/**
 * The codes of both sides. `purpose` keeps the words of one type of check from being valid in another, and `counter` those of
 * one check in the next.
 */
export function deriveRolePair(
  secret: Uint8Array,
  purpose: string,
  roles: readonly [string, string],
  count: number,
  counter = 0,
): ReadonlyMap<string, string> {
  if (secret.length < SHORTEST_SECRET) throw new Error(`Secret must be at least 16 bytes, got ${secret.length}`);
  // the names are joined with a zero byte between them
  if ([purpose, ...roles].some((name) => name.trim() === '' || name.includes('\0'))) throw new Error('Unusable name');
  if (roles[0] === roles[1]) throw new Error('Roles must be distinct');
  const number = new Uint8Array(4);
  new DataView(number.buffer).setUint32(0, counter);
  return new Map(
    roles.map((role) => {
      const context = utf8(['pair', purpose, role].join('\0'));
      return [role, wordsCode(hmacSha256(secret, concatBytes(context, number)), count)];
    }),
  );
}
