import { isHexKey, isPositiveInteger, isWholeNumber } from '../../check.ts';
import { concatBytes, fromHex, isSameBytes, toHex, utf8 } from '../../crypto/bytes.ts';
import { verifyEd25519 } from '../../crypto/ed25519.ts';
import { sha256 } from '../../crypto/hash.ts';

/**
 * What a guest asks of the home server at which the Welcome shall wait for them.
 *
 * | bytes | |
 * |---|---|
 * | 0 | version, 1 |
 * | 1 to 32 | the home server's key |
 * | 33 to 64 | its installation |
 * | 65 to 96 | package |
 * | 97 to 128 | mailbox for the Welcome |
 * | 129 to 136 | when it runs out, in whole seconds |
 *
 * The receipt has these bytes, and 64 of an Ed25519 signature.
 */
export type PackageRegistrationRequest = {
  readonly node: string;
  readonly installation: string;
  readonly packageId: string;
  readonly welcomeMailbox: string;
  readonly expiresAt: number;
};

const REQUEST_BYTES = 137;
const EXPIRY_AT = 129;
const RECEIPT_BYTES = 201;
export const LONGEST_REGISTRATION_SECONDS = 604_800;
const LABEL = utf8('Quimsel/invitation/1 package registration\0');

export function encodePackageRegistration(request: PackageRegistrationRequest): Uint8Array {
  const { node, installation, packageId, welcomeMailbox, expiresAt } = request;
  const names = [node, installation, packageId, welcomeMailbox];
  if (!names.every(isHexKey) || !isPositiveInteger(expiresAt)) {
    throw new Error('Invalid private package registration request.');
  }
  const expiry = new Uint8Array(8);
  new DataView(expiry.buffer).setBigUint64(0, BigInt(expiresAt));
  return concatBytes(Uint8Array.of(1), ...names.map(fromHex), expiry);
}

/** `now` in whole seconds. */
export function decodePackageRegistration(bytes: Uint8Array, now: number): PackageRegistrationRequest {
  if (bytes.length !== REQUEST_BYTES || bytes[0] !== 1 || !isWholeNumber(now) || now < 0) {
    throw new Error('Malformed private package registration request.');
  }
  const expiresAt = Number(new DataView(bytes.buffer, bytes.byteOffset).getBigUint64(EXPIRY_AT));
  if (!isWholeNumber(expiresAt) || expiresAt <= now || expiresAt > now + LONGEST_REGISTRATION_SECONDS) {
    throw new Error('The package registration request expired or exceeds seven days.');
  }
  const nameAt = (start: number) => toHex(bytes.subarray(start, start + 32));
  return {
    node: nameAt(1),
    installation: nameAt(33),
    packageId: nameAt(65),
    welcomeMailbox: nameAt(97),
    expiresAt,
  };
}

/** Throws unless the home server has signed exactly what was asked of it. */
export function checkRegistrationReceipt(
  receipt: Uint8Array,
  expected: PackageRegistrationRequest,
  now: number,
): PackageRegistrationRequest {
  if (receipt.length !== RECEIPT_BYTES) {
    throw new Error('The experimental node must return its signed registration receipt.');
  }
  const request = receipt.subarray(0, REQUEST_BYTES);
  const decoded = decodePackageRegistration(request, now);
  const isSigned =
    isSameBytes(request, encodePackageRegistration(expected)) &&
    verifyEd25519(receipt.subarray(REQUEST_BYTES), sha256(concatBytes(LABEL, request)), fromHex(expected.node));
  if (!isSigned) throw new Error('The node registration receipt signature or exact package context differs.');
  return decoded;
}

/** What stands for the package there: the home server does not get to see the package itself. */
export const packageCiphertext = (packageId: string, welcomeMailbox: string): Uint8Array =>
  sha256(concatBytes(utf8('QMLS/1 package'), fromHex(packageId + welcomeMailbox)));
