import { concatBytes, toHex, utf8 } from '../../crypto/bytes.ts';
import { verifyEd25519 } from '../../crypto/ed25519.ts';
import { engineError } from './engine-error.ts';

/**
 * By which a home server says what came first for an attempt of a slot.
 *
 * | bytes | |
 * |---|---|
 * | 0 | version, 1 |
 * | 1 to 32 | the home server's key |
 * | 33 to 64 | its installation |
 * | 65 to 96 | slot |
 * | 97 to 100 | attempt |
 * | 101 to 132 | SHA-256 of the envelope |
 * | 133 to 196 | Ed25519 signature over a label and all before it |
 */

const RECEIPT_BYTES = 197;
const SIGNED_BYTES = 133;
const LABEL = utf8('quendle.slot-receipt.v1');

/** What the home server signs. */
export const slotReceiptText = (receipt: Uint8Array): Uint8Array =>
  concatBytes(LABEL, receipt.subarray(0, SIGNED_BYTES));

/** Empty for what is too short for a receipt. */
export const slotNamedIn = (receipt: Uint8Array): string => toHex(receipt.subarray(65, 97));

type Expected = { readonly homeBox: string; readonly installation: string; readonly slot: string };

export function readSlotReceipt(
  receipt: Uint8Array,
  { homeBox, installation, slot }: Expected,
): { readonly attempt: number; readonly envelopeHash: string } {
  const isRight =
    receipt.length === RECEIPT_BYTES &&
    receipt[0] === 1 &&
    toHex(receipt.subarray(1, 97)) === homeBox + installation + slot &&
    verifyEd25519(receipt.subarray(SIGNED_BYTES), slotReceiptText(receipt), receipt.subarray(1, 33));
  if (!isRight) throw engineError('ReceiptInvalid');
  const attempt = new DataView(receipt.buffer, receipt.byteOffset).getUint32(97);
  return { attempt, envelopeHash: toHex(receipt.subarray(101, SIGNED_BYTES)) };
}
