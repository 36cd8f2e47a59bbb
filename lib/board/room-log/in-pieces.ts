import { createEncoder, toUint8Array, writeUint8Array, writeVarUint } from 'lib0/encoding';
import * as Y from 'yjs';
import { stripDeleteSet } from '../document/update-shape.ts';

/** What a single change may hold on its way through the room. */
export const LARGEST_CHANGE = 2_162_688;

/** Before each run of one person's structs: how many, whose, and from where on. */
const SECTION_BYTES = 24;

/** What an update has of one client id. */
export type Section = { readonly client: number; readonly clock: number; readonly structs: Uint8Array[] };

/** The same board in several updates, each whole by itself and none too large. Applied in any order, they make the same board. */
export const inPieces = (update: Uint8Array, largest = LARGEST_CHANGE): readonly Uint8Array[] =>
  update.length <= largest ? [update] : cut(Y.decodeUpdate(update).structs, largest);

/**
 * Takes the removals out of an update, which can name all that is on a board, and all that will ever be written there. No program needs
 * them: each removes by writing something newer, and a device that applies this removes the older by itself.
 */
export function withoutRemovals(update: Uint8Array): Uint8Array {
  const known = stripDeleteSet(update);
  if (known.ok) return known.stripped;
  // written in another form than the library's
  return cut(Y.decodeUpdate(update).structs, Number.POSITIVE_INFINITY)[0] ?? encodeSections([]);
}

function cut(structs: ReturnType<typeof Y.decodeUpdate>['structs'], largest: number): readonly Uint8Array[] {
  const pieces: Section[][] = [];
  let piece: Section[] = [];
  let bytes = 0;
  for (const struct of structs) {
    const { client, clock } = struct.id;
    const written = encodeStruct(struct);
    if (pieces.length === 0 || bytes + written.length + SECTION_BYTES > largest) {
      piece = [];
      pieces.push(piece);
      bytes = SECTION_BYTES;
    }
    let section = piece.at(-1);
    if (section?.client !== client) {
      section = { client, clock, structs: [] };
      piece.push(section);
      bytes += SECTION_BYTES;
    }
    section.structs.push(written);
    bytes += written.length;
  }
  return pieces.map(encodeSections);
}

/** Leaves out as much of its beginning as `offset` says. */
export function encodeStruct(struct: Y.Item | Y.GC | Y.Skip, offset = 0): Uint8Array {
  const encoder = new Y.UpdateEncoderV1();
  struct.write(encoder, offset);
  return toUint8Array(encoder.restEncoder);
}

export function encodeSections(sections: readonly Section[]): Uint8Array {
  const encoder = createEncoder();
  writeVarUint(encoder, sections.length);
  for (const { client, clock, structs } of sections) {
    for (const number of [structs.length, client, clock]) writeVarUint(encoder, number);
    for (const struct of structs) writeUint8Array(encoder, struct);
  }
  // no removals
  writeVarUint(encoder, 0);
  return toUint8Array(encoder);
}
