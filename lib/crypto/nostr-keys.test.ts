/*
 * Checks signing, verifying and the test for valid public keys against known values. Malformed
 * input must give false rather than throw.
 */
import { expect, it } from 'vitest';
import { fromHex } from './bytes.ts';
import { isXOnlyPubkey, publicKeyOf, signDigest, verifyDigest } from './nostr-keys.ts';

/** The first test vector of BIP-340. */
const secretKey = fromHex('03'.padStart(64, '0'));
const pubkey = 'f9308a019258c31049344f85f89d5229b531c845836f99b08601f113bce036f9';
const digest = new Uint8Array(32);
const signature =
  'e907831f80848d1069a5371b402410364bdf1c5f8307b0084c55f1ce2dca8215' +
  '25f66a4a85ea8b71e482a74f382d2ce5ebeee8fdb2172f477df4900d310536c0';

it('signs as the standard says', () => {
  expect(publicKeyOf(secretKey)).toBe(pubkey);
  // Zeros as randomness make the signature repeatable. Without them it varies, so the last check
  // only verifies it.
  expect(signDigest(digest, secretKey, new Uint8Array(32))).toBe(signature);
  expect(verifyDigest(signature, digest, pubkey)).toBe(true);
  expect(verifyDigest(signDigest(digest, secretKey), digest, pubkey)).toBe(true);
});

it('a wrong or malformed signature does not verify', () => {
  expect(verifyDigest(signature, new Uint8Array(32).fill(1), pubkey)).toBe(false);
  // Empty, one byte short, one byte long and not hex at all.
  for (const bad of ['', signature.slice(2), `${signature}00`, 'no hex']) {
    expect(verifyDigest(bad, digest, pubkey)).toBe(false);
  }
  // This key has the right length, but its number is too large to be a coordinate.
  expect(verifyDigest(signature, digest, 'ff'.repeat(32))).toBe(false);
});

it('tells keys that are points of the curve from those that are not', () => {
  expect([pubkey, pubkey.toUpperCase()].every(isXOnlyPubkey)).toBe(true);
  // the last two: beyond the field, and an x without a point (BIP-340, test vector 5)
  const offCurve = 'eefdea4cdb677750a420fee807eacf21eb9898ae79b9768766e4faa04a2d4a34';
  // The text with 0x in front still has 64 characters, so its length alone does not give it away.
  expect(['', pubkey.slice(1), `0x${pubkey.slice(2)}`, 'ff'.repeat(32), offCurve].some(isXOnlyPubkey)).toBe(false);
});
