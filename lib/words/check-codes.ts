import { concatBytes, fromHex, toHex, utf8, wipe } from '../crypto/bytes.ts';
import { hmacSha256 } from '../crypto/hash.ts';
import { PASSWORD_WORD_LIST } from './word-list.ts';

/** Short codes that two people read to each other, to find out whether they have the same secret. */
export type CheckCodeFormat =
  /** Two bytes of the code's source become one word. Another list has 2048 words as well. */
  | { readonly format: 'words'; readonly count?: number; readonly wordlist?: readonly string[] }
  | { readonly format: 'pin'; readonly digits?: number }
  | { readonly format: 'hex'; readonly length?: number };

const LIST: readonly string[] = PASSWORD_WORD_LIST.split('\n');
const LIST_LENGTH = 2048;
const ONE_WORD: CheckCodeFormat = { format: 'words' };
const SHORTEST_SECRET = 16;
const HIGHEST_COUNTER = 0xffff_ffff;
/** By the number of digits of a PIN: enough bytes to make all PINs nearly equally likely. */
const PIN_BYTES = [0, 2, 2, 3, 3, 3, 4, 4, 5, 5, 6] as const;

export function encodeCheckCode(bytes: Uint8Array, code = ONE_WORD): string {
  if (code.format === 'words') return wordsCode(bytes, code.count, code.wordlist);
  if (code.format === 'pin') return pinCode(bytes, code.digits);
  if (code.format === 'hex') return hexCode(bytes, code.length);
  throw new Error(`Unsupported encoding format: ${(code as { readonly format: unknown }).format}`);
}

function wordsCode(bytes: Uint8Array, count = 1, list = LIST): string {
  if (list.length !== LIST_LENGTH) throw new Error('Wordlist must contain exactly 2048 entries');
  if (!isWithin(count, 1, 16)) throw new Error('Word count must be an integer 1–16');
  if (bytes.length < 2 * count) throw new Error('Not enough bytes for requested word count');
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  return Array.from({ length: count }, (_, index) => list[view.getUint16(index * 2) % LIST_LENGTH]).join(' ');
}

function pinCode(bytes: Uint8Array, digits = 4): string {
  const needed = PIN_BYTES[digits];
  if (!needed) throw new Error('PIN digits must be an integer 1–10');
  if (bytes.length === 0) throw new Error('Cannot encode empty byte array as PIN');
  if (bytes.length < needed) {
    throw new Error(`Not enough bytes for ${digits}-digit PIN: need ${needed}, got ${bytes.length}`);
  }
  const number = BigInt(`0x${toHex(bytes.subarray(0, needed))}`);
  return `${number % 10n ** BigInt(digits)}`.padStart(digits, '0');
}

function hexCode(bytes: Uint8Array, length = 8): string {
  if (!isWithin(length, 1, 64)) throw new Error('Hex length must be an integer 1–64');
  const needed = Math.ceil(length / 2);
  if (bytes.length < needed) throw new Error(`Not enough bytes: need ${needed}, got ${bytes.length}`);
  return toHex(bytes.subarray(0, needed)).slice(0, length);
}

const isWithin = (value: number, least: number, most: number) =>
  Number.isInteger(value) && value >= least && value <= most;

/**
 * The bytes of which a code is made. The context keeps the codes of one type of check from being valid in another, and the counter
 * those of one check in the next. The secret is bytes or their hex text.
 */
export function checkHmac(
  secret: Uint8Array | string,
  context: string,
  counter: number,
  identity?: string,
): Uint8Array {
  const key = checkSecretBytes(secret);
  if (!context.trim()) throw new Error('context must be a non-empty string');
  if (identity !== undefined) {
    if (!identity.trim()) throw new Error('identity must be a non-empty string when provided');
    if (identity.includes('\0')) throw new Error('identity must not contain null bytes');
  }
  const subject = identity === undefined ? context : `${context}\0${identity}`;
  try {
    return hmacSha256(key, concatBytes(utf8(subject), counterBytes(counter)));
  } finally {
    if (key !== secret) wipe(key);
  }
}

function checkSecretBytes(secret: Uint8Array | string): Uint8Array {
  const bytes = typeof secret === 'string' ? fromHex(secret) : secret;
  if (bytes.length < SHORTEST_SECRET) throw new Error(`Secret must be at least 16 bytes, got ${bytes.length}`);
  return bytes;
}

function counterBytes(counter: number): Uint8Array {
  if (!isWithin(counter, 0, HIGHEST_COUNTER)) {
    throw new RangeError(`Counter must be an integer 0–4294967295, got ${counter}`);
  }
  const bytes = new Uint8Array(4);
  new DataView(bytes.buffer).setUint32(0, counter);
  return bytes;
}

/** The codes of both sides, by their roles. */
export function deriveRolePair(
  secret: Uint8Array | string,
  namespace: string,
  roles: readonly [string, string],
  counter: number,
  format?: CheckCodeFormat,
): ReadonlyMap<string, string> {
  // the names are joined with a zero byte between them
  if (!namespace.trim()) throw new Error('namespace must be a non-empty string');
  if (namespace.includes('\0')) throw new Error('namespace must not contain null bytes');
  if (!roles.every((role) => role.trim())) throw new Error('Both roles must be non-empty strings');
  if (roles.some((role) => role.includes('\0'))) throw new Error('Roles must not contain null bytes');
  if (roles[0] === roles[1]) throw new Error(`Roles must be distinct, got ${JSON.stringify(roles)}`);
  return new Map(
    roles.map((role) => {
      const bytes = checkHmac(secret, ['pair', namespace, role].join('\0'), counter);
      return [role, encodeCheckCode(bytes, format)];
    }),
  );
}
