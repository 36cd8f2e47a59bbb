import { concatBytes, utf8 } from '../crypto/bytes.ts';
import { sha3 } from '../crypto/hash.ts';

/** The letters and digits of addresses in the Tor network, each worth five bits. */
const ALPHABET = 'abcdefghijklmnopqrstuvwxyz234567';
const HOST = /^([a-z2-7]{56})\.onion$/;
const KEY_BYTES = 32;
const VERSION = 3;

/** The host in lower case when it is an onion service of version 3. Throws the sentence that says what is wrong. */
export function checkOnionHost(host: string): string {
  const name = HOST.exec(host.toLowerCase())?.[1];
  if (!name) throw new Error('Tor-only mode accepts exact v3 .onion hostnames only');
  const bytes = fromBase32(name);
  const [key, checksum, version] = [bytes.subarray(0, KEY_BYTES), bytes.subarray(KEY_BYTES, -1), bytes.subarray(-1)];
  if (version[0] !== VERSION) throw new Error('invalid v3 onion service version');
  const right = sha3(concatBytes(utf8('.onion checksum'), key, version));
  if (!checksum.every((byte, index) => byte === right[index])) throw new Error('invalid v3 onion service checksum');
  return `${name}.onion`;
}

/** The host in lower case, or null for any other host. */
export function readOnionHost(host: string): string | null {
  try {
    return checkOnionHost(host);
  } catch {
    return null;
  }
}

/** Reads base32 without padding. Bits that are left over at the end are dropped. */
export function fromBase32(text: string): Uint8Array {
  const bytes: number[] = [];
  let [value, bits] = [0, 0];
  for (const letter of text) {
    value = ((value << 5) | ALPHABET.indexOf(letter)) & 0xfff;
    bits += 5;
    if (bits < 8) continue;
    bits -= 8;
    bytes.push((value >> bits) & 0xff);
  }
  return Uint8Array.from(bytes);
}

/** Writes base32 in lower case and without padding. */
export function toBase32(bytes: Uint8Array): string {
  let text = '';
  let [value, bits] = [0, 0];
  for (const byte of bytes) {
    value = ((value << 8) | byte) & 0xfff;
    for (bits += 8; bits >= 5; bits -= 5) text += ALPHABET[(value >> (bits - 5)) & 31];
  }
  return bits > 0 ? text + ALPHABET[(value << (5 - bits)) & 31] : text;
}
