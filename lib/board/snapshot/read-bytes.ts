import { concatBytes } from '../../crypto/bytes.ts';

/** A whole answer of up to so many bytes. Stops at the first byte too many. */
export async function readBytes(response: Response, most: number): Promise<Uint8Array<ArrayBuffer>> {
  const pieces: Uint8Array[] = [];
  let length = 0;
  for await (const piece of response.body ?? []) {
    length += piece.length;
    if (length > most) throw new Error('Snapshot blob is larger than any snapshot read keeps');
    pieces.push(piece);
  }
  return concatBytes(...pieces);
}
