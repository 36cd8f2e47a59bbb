const HEX = /^[0-9a-f]*$/i;
const DIGITS = '0123456789abcdef';

/** Uses the engine's decoder, because the texts of private groups have megabytes. */
export function toHex(bytes: Uint8Array): string {
  const digits = new Uint8Array(2 * bytes.length);
  for (let at = 0; at < bytes.length; at++) {
    const byte = bytes[at] as number;
    digits[2 * at] = DIGITS.charCodeAt(byte >> 4);
    digits[2 * at + 1] = DIGITS.charCodeAt(byte & 15);
  }
  return strictDecoder.decode(digits);
}

/** Throws for text that is not pairs of hex digits. */
export function fromHex(text: string): Uint8Array {
  if (text.length % 2 !== 0 || !HEX.test(text)) throw new Error('This is not hex text.');
  const bytes = new Uint8Array(text.length / 2);
  for (let at = 0; at < bytes.length; at++) bytes[at] = 16 * digitAt(text, 2 * at) + digitAt(text, 2 * at + 1);
  return bytes;
}

/** Letters, in either case, have a bit set that digits lack. */
function digitAt(text: string, at: number): number {
  const code = text.charCodeAt(at);
  return (code & 15) + 9 * (code >> 6);
}

const encoder = new TextEncoder();
const strictDecoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });

export const utf8 = (text: string): Uint8Array<ArrayBuffer> => encoder.encode(text);

/** Throws for bytes that are not UTF-8. */
export const fromUtf8 = (bytes: Uint8Array): string => strictDecoder.decode(bytes);

/** Every engine accepts this many arguments in one call. */
const MOST_ARGUMENTS = 8192;

/** Base64 with padding. Uses the engine's encoder, because large texts go through here with every change of the outbox. */
export function toBase64(bytes: Uint8Array): string {
  let binary = '';
  for (let at = 0; at < bytes.length; at += MOST_ARGUMENTS) {
    binary += String.fromCharCode(...bytes.subarray(at, at + MOST_ARGUMENTS));
  }
  return btoa(binary);
}

/** Base64url without padding. */
export const toBase64url = (bytes: Uint8Array): string =>
  toBase64(bytes).replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '');

/** Throws for padding, foreign characters and spare bits, so that each value has only one text. */
export function fromBase64url(text: string): Uint8Array {
  const bytes = fromBinary(atob(text.replaceAll('-', '+').replaceAll('_', '/')));
  // only the end can have spare bits
  const end = text.length - (text.length % 4);
  const isOnly = /^[\w-]*$/.test(text) && toBase64url(bytes.subarray((end / 4) * 3)) === text.slice(end);
  if (!isOnly) throw new Error('This is not base64url text.');
  return bytes;
}

/**
 * Turns the result of `atob`, which has one character for each byte, into bytes. Everything that this device has stored is read
 * through here, and `Uint8Array.from` takes many times as long.
 */
export function fromBinary(binary: string): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(binary.length);
  for (let at = 0; at < binary.length; at++) bytes[at] = binary.charCodeAt(at);
  return bytes;
}

export function concatBytes(...parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const whole = new Uint8Array(parts.reduce((length, part) => length + part.length, 0));
  let offset = 0;
  for (const part of parts) {
    whole.set(part, offset);
    offset += part.length;
  }
  return whole;
}

/** Not for secrets: the comparison takes longer the more bytes are equal. */
export const isSameBytes = (one: Uint8Array, other: Uint8Array): boolean =>
  one.length === other.length && one.every((byte, at) => byte === other[at]);

export const randomBytes = (length: number): Uint8Array => fillWithChance(new Uint8Array(length));

/** The engine refuses to give more random bytes in one call. */
const MOST_RANDOM_BYTES = 65_536;

export function fillWithChance(target: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer> {
  for (let at = 0; at < target.length; at += MOST_RANDOM_BYTES) {
    crypto.getRandomValues(target.subarray(at, at + MOST_RANDOM_BYTES));
  }
  return target;
}

/** The owner of a secret calls this when it no longer needs it. */
export function wipe(secret: Uint8Array | null | undefined): void {
  secret?.fill(0);
}
