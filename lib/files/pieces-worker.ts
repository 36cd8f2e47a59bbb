import { toHex } from '../crypto/bytes.ts';
import { answerInTurn } from './ask-in-turn.ts';

/** What the thread is told, in this order: the lengths of the envelope and of a piece, the envelope's bytes, the end. */
export type PiecesOrder =
  { readonly size: number; readonly pieceBytes: number } | { readonly bytes: Uint8Array } | 'end';
/** Each full piece at once, and the rest of the envelope with its hash. */
export type PiecesAnswer = { readonly piece?: Blob; readonly sha256?: string };

/**
 * Puts an envelope together and hashes it. On a thread of its own, because the page would stand still while the engine copies so much.
 */
let whole = new Uint8Array();
let pieceBytes = 0;
let end = 0;
let cutAt = 0;

function cut(length: number): Blob {
  const piece = new Blob([whole.subarray(cutAt, cutAt + length)]);
  cutAt += length;
  return piece;
}

answerInTurn(async (order: PiecesOrder): Promise<PiecesAnswer> => {
  if (order === 'end') {
    const piece = cut(end - cutAt);
    return { piece, sha256: toHex(new Uint8Array(await crypto.subtle.digest('SHA-256', whole))) };
  }
  if ('size' in order) {
    whole = new Uint8Array(order.size);
    pieceBytes = order.pieceBytes;
    return {};
  }
  whole.set(order.bytes, end);
  end += order.bytes.length;
  return end - cutAt < pieceBytes ? {} : { piece: cut(pieceBytes) };
});
