import { concatBytes, fromHex, isSameBytes } from '../../crypto/bytes.ts';

export const SLOT_RECEIPT_BYTES = 197;

type Told = {
  readonly box: string;
  readonly slot: string;
  readonly attempt: number;
  /** The hash of the envelope that came first. */
  readonly receipt: string;
};

/** Whether a home server's signed receipt tells the same as its answer. Its signature and installation are the engine's to check. */
export function isReceiptFor(signed: Uint8Array, { box, slot, attempt, receipt }: Told): boolean {
  if (signed.length !== SLOT_RECEIPT_BYTES) return false;
  const number = new Uint8Array(4);
  new DataView(number.buffer).setUint32(0, attempt);
  return (
    isSameBytes(signed.subarray(0, 33), concatBytes(Uint8Array.of(1), fromHex(box))) &&
    isSameBytes(signed.subarray(65, 133), concatBytes(fromHex(slot), number, fromHex(receipt)))
  );
}
