import { schnorr, secp256k1 } from '@noble/curves/secp256k1.js';
import { fromHex, toHex, wipe } from './bytes.ts';

/** Keys as Nostr uses them: 32-byte secrets, public keys and signatures (BIP-340) as lower-case hex. */

// The first use of a key prepares a table. This one takes half the time of the usual one, and later uses are as fast.
secp256k1.Point.BASE.precompute(4);

export const newSecretKey = (): Uint8Array => schnorr.utils.randomSecretKey();

/** Nearly every value of 32 bytes is a secret key. */
export const isSecretKey = (bytes: Uint8Array): boolean => secp256k1.utils.isValidSecretKey(bytes);

/** The secret key that 32 derived bytes stand for. Null for the few values that are none. */
export function secretKeyFrom(bytes: Uint8Array): Uint8Array | null {
  const { Fn } = secp256k1.Point;
  const scalar = Fn.create(BigInt(`0x${toHex(bytes)}`));
  return scalar === 0n ? null : Fn.toBytes(scalar);
}

/** Throws when the bytes are not a secret key. */
export const publicKeyOf = (secretKey: Uint8Array): string => toHex(schnorr.getPublicKey(secretKey));

/** The 32 bytes that two key pairs share: each side derives them with its own secret key. Throws for an invalid public key. */
export function sharedSecret(secretKey: Uint8Array, pubkey: string): Uint8Array {
  const point = secp256k1.getSharedSecret(secretKey, fromHex(`02${pubkey}`));
  try {
    return point.slice(1);
  } finally {
    wipe(point);
  }
}

/** Whether 64 hex digits, in either case, name a point of the curve. */
export function isXOnlyPubkey(text: string): boolean {
  if (!/^[0-9a-f]{64}$/i.test(text)) return false;
  try {
    schnorr.utils.lift_x(BigInt(`0x${text}`));
    return true;
  } catch {
    return false;
  }
}

/** Tests pass zeros as `randomness` to get the same signature each time. */
export const signDigest = (digest: Uint8Array, secretKey: Uint8Array, randomness?: Uint8Array): string =>
  toHex(schnorr.sign(digest, secretKey, randomness));

/** Also false for malformed input. */
export function verifyDigest(signature: string, digest: Uint8Array, pubkey: string): boolean {
  try {
    return schnorr.verify(fromHex(signature), digest, fromHex(pubkey));
  } catch {
    return false;
  }
}
