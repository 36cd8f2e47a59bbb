import type { BoardSession } from '../ports.ts';
import type { DeviceRow } from '../store/row-types.ts';
import type { DeviceRows } from '../store/rows.ts';
import { type FileOwner, uploadsOf } from './waiting-file.ts';

/** Nothing else happens on a board while one is stored. A slow disk takes some 50 ms for it. */
export const PIECE_BYTES = 4 * 1_048_576;

/** The rows of an envelope's pieces come in their order. */
const PLACE_DIGITS = 9;

/** Rows with all of a large envelope but its end. That lies in the file's own row, which is written last: without it, there is no file. */
type StoredPieces = {
  /** Takes what comes next. It is stored after the pieces before. */
  add(piece: Blob): void;
  /** Stores what is still missing of the envelope, and gives the end of it. */
  finish(envelope: Blob): Promise<Blob>;
  /** Resolves when nothing more of it is being stored. */
  settled(): Promise<void>;
};

export function storePieces(session: BoardSession, owner: FileOwner, id: string): StoredPieces {
  let length = 0;
  let last: Promise<void> = Promise.resolve();

  function add(envelope: Blob): void {
    const row = { id: `${uploadsOf(owner)}${id}:${String(length).padStart(PLACE_DIGITS, '0')}`, envelope };
    length += envelope.size;
    // each piece has a turn of its own, so that a writer on the board waits for one piece at most
    last = last.then(() => session.turn(['device'], ({ rows }) => rows.device.put(row)));
    // a failure is met at the end
    last.catch(() => {});
  }

  return {
    add,
    async finish(envelope) {
      while (envelope.size - length > PIECE_BYTES) add(envelope.slice(length, length + PIECE_BYTES));
      await last;
      return envelope.slice(length);
    },
    settled: () => last.catch(() => {}),
  };
}

/** The rows with the pieces of a file, in their order. */
export const piecesOf = (file: DeviceRow, rows: readonly DeviceRow[]): readonly DeviceRow[] =>
  rows.filter(({ id }) => id.startsWith(`${file.id}:`));

/** Removes the pieces of files that were never stored whole, but for those that are being stored now. */
export async function deleteLoosePieces(
  rows: DeviceRows,
  owner: FileOwner,
  isStoring: (id: string) => boolean,
): Promise<void> {
  const names = (await rows.startingWith(uploadsOf(owner))).map(({ id }) => id.slice(uploadsOf(owner).length));
  for (const name of names) {
    const [id = '', place] = name.split(':');
    if (place && !names.includes(id) && !isStoring(id)) await rows.delete(uploadsOf(owner) + name);
  }
}
