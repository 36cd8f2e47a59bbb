import { isHexKey } from '../../check.ts';
import { concatBytes, fromHex, toHex, utf8 } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { assertBoardId } from './scope.ts';

/** A device writes into a board's document under ids that are derived from its key and a counter, so no device can write under another's ids. */
const LABEL = utf8('plosket/v1/client-id\0');

const MAX_COUNTER = 2 ** 32 - 1;

/** How many ids a device may use in one epoch. */
export const ID_BUDGET = 32;

export class IdBudgetSpentError extends Error {
  override readonly name = 'IdBudgetSpentError';
  readonly k: number;

  constructor(k: number) {
    super(`id budget of ${ID_BUDGET} already spent; fold uncounted ids into one before counting id ${k}`);
    this.k = k;
  }
}

export const isCounter = (value: unknown): value is number =>
  Number.isInteger(value) && (value as number) >= 0 && (value as number) <= MAX_COUNTER;

export function deriveClientId(boardId: string, devicePubkey: string, k: number): number {
  assertBoardId(boardId);
  if (!isHexKey(devicePubkey)) {
    throw new Error(`devicePubkey must be 32-byte lowercase hex: ${JSON.stringify(devicePubkey)}`);
  }
  if (!isCounter(k)) throw new Error(`k out of u32 range: ${k}`);
  const counter = k.toString(16).padStart(8, '0');
  const digest = sha256(concatBytes(LABEL, fromHex(boardId.replaceAll('-', '') + devicePubkey + counter)));
  // the library's ids have 53 bits
  return Number(BigInt(`0x${toHex(digest.subarray(0, 7))}`) >> 3n);
}

/** The next counter, for a device that may have written more under the present one than it remembers. */
export function nextIdAfterReloadOrGap(k: number): number {
  if (k < MAX_COUNTER) return k + 1;
  throw new Error('nextIdAfterReloadOrGap: k is already 2^32 - 1; no further per-board device counter is available');
}

/** Records name a device by the beginning of its key. */
export const devicePrefix = (device: string): string => device.slice(0, 16);
