/** Pieces leave the page's memory in parcels of this size. */
const PARCEL_BYTES = 1_048_576;

export class TooManyBytes extends Error {
  override readonly name = 'TooManyBytes';
  constructor() {
    super('The attachment is larger than this room will fetch.');
  }
}

/** Stops at the first byte too many, whatever length the server announced. */
export async function readCappedBlob(
  response: Response,
  maxBytes: number,
  onPiece: (piece: Uint8Array) => void = () => {},
): Promise<Blob> {
  const reader = response.body?.getReader();
  const parcels: Blob[] = [];
  let parcel: Uint8Array<ArrayBuffer>[] = [];
  let [total, parcelBytes] = [0, 0];
  const pack = () => {
    parcels.push(new Blob(parcel));
    [parcel, parcelBytes] = [[], 0];
  };
  try {
    if ((announcedLength(response) ?? 0) > maxBytes) throw new TooManyBytes();
    for (let next = await reader?.read(); next && !next.done; next = await reader?.read()) {
      total += next.value.length;
      if (total > maxBytes) throw new TooManyBytes();
      onPiece(next.value);
      parcel.push(next.value);
      parcelBytes += next.value.length;
      if (parcelBytes >= PARCEL_BYTES) pack();
    }
  } catch (error) {
    void reader?.cancel().catch(() => {});
    throw error;
  }
  pack();
  return new Blob(parcels);
}

/** Null when the server does not say. */
export function announcedLength({ headers }: Response): number | null {
  const text = headers.get('Content-Length');
  return text && /^\d+$/.test(text) ? Number(text) : null;
}
