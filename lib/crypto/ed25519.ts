import { ed25519 } from '@noble/curves/ed25519.js';
import { sha512 } from '@noble/hashes/sha2.js';
import { concatBytes, toHex } from './bytes.ts';

const { Point } = ed25519;
const HALF = 32;

/** The public key of a 32-byte seed. */
export const ed25519PublicKeyOf = (seed: Uint8Array): Uint8Array => ed25519.getPublicKey(seed);

/**
 * Whether the key has signed the message, by RFC 8032 without cofactor. Keys of small order are refused, because many
 * signatures are valid under one of them. The package's own check accepts some of those keys.
 */
export function verifyEd25519(signature: Uint8Array, message: Uint8Array, publicKey: Uint8Array): boolean {
  try {
    const [key, r] = [publicKey, signature.subarray(0, HALF)].map((bytes) => Point.fromBytes(bytes, false));
    const s = littleEndian(signature.subarray(HALF));
    if (!key || !r || key.isSmallOrder() || r.isSmallOrder() || s >= Point.Fn.ORDER) return false;
    const k = littleEndian(sha512(concatBytes(signature.subarray(0, HALF), publicKey, message))) % Point.Fn.ORDER;
    return multiple(Point.BASE, s).equals(r.add(multiple(key, k)));
  } catch {
    return false;
  }
}

/** These numbers are public, so the time that this takes tells nothing. */
const multiple = (point: typeof Point.BASE, times: bigint) => point.multiplyUnsafe(times);

const littleEndian = (bytes: Uint8Array): bigint => BigInt(`0x${toHex(bytes.toReversed())}`);
