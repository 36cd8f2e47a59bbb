import { concatBytes, isSameBytes, randomBytes, utf8 } from '../../crypto/bytes.ts';
import { verifyEd25519 } from '../../crypto/ed25519.ts';
import { sha256 } from '../../crypto/hash.ts';

/**
 * What an installation and its witness say to each other. Numbers have eight bytes, the first one first; all else has 32.
 *
 * | message | bytes |
 * |---|---|
 * | read | 1, 1, subject, installation, chance |
 * | advance | 1, 2, subject, installation, chance, number, present digest, next digest |
 * | reminder | 1, 3, a receipt |
 * | receipt | 1, outcome, number, digest, SHA-256 of the request, subject, signature (64) over a label and all before it |
 */

/** Which state the witness knows as the newest one of a subject. */
type Witnessed = { readonly number: bigint; readonly digest: Uint8Array };

export type Receipt = Witnessed & { readonly isRetired: boolean };

type Asker = { readonly subject: Uint8Array; readonly installation: Uint8Array };

export const RECEIPT_BYTES = 170;
const SIGNED_BYTES = 106;
const LABEL = utf8('quendle.witness-receipt.v1');
const VERSION = 1;
const RETIRED = 2;

export const readRequest = ({ subject, installation }: Asker): Uint8Array =>
  concatBytes(Uint8Array.of(VERSION, 1), subject, installation, randomBytes(32));

export const advanceRequest = ({ subject, installation }: Asker, present: Witnessed, next: Uint8Array): Uint8Array =>
  concatBytes(
    Uint8Array.of(VERSION, 2),
    subject,
    installation,
    randomBytes(32),
    numberBytes(present.number),
    present.digest,
    next,
  );

/** Shows a witness that went back to an older state of its own what it has signed since. */
export const reminder = (receipt: Uint8Array): Uint8Array => concatBytes(Uint8Array.of(VERSION, 3), receipt);

/** What a witness signs. */
export const signedText = (receipt: Uint8Array): Uint8Array => concatBytes(LABEL, receipt.subarray(0, SIGNED_BYTES));

/** Null for what does not answer this very request: an old receipt proves nothing. */
export function readReceipt(
  receipt: Uint8Array,
  expected: { readonly request: Uint8Array; readonly subject: Uint8Array; readonly witness: Uint8Array },
): Receipt | null {
  if (receipt.length !== RECEIPT_BYTES || receipt[0] !== VERSION) return null;
  if (!isSameBytes(receipt.subarray(42, 74), sha256(expected.request))) return null;
  if (!isSameBytes(receipt.subarray(74, SIGNED_BYTES), expected.subject)) return null;
  if (!verifyEd25519(receipt.subarray(SIGNED_BYTES), signedText(receipt), expected.witness)) return null;
  return { isRetired: receipt[1] === RETIRED, number: readNumber(receipt, 2), digest: receipt.slice(10, 42) };
}

export function numberBytes(number: bigint): Uint8Array {
  const bytes = new Uint8Array(8);
  new DataView(bytes.buffer).setBigUint64(0, number);
  return bytes;
}

export const readNumber = (bytes: Uint8Array, at: number): bigint =>
  new DataView(bytes.buffer, bytes.byteOffset).getBigUint64(at);
