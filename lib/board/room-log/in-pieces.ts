import { createEncoder, toUint8Array, writeUint8Array, writeVarUint } from 'lib0/encoding';
import * as Y from 'yjs';
import { concatBytes } from '../../crypto/bytes.ts';
import { encodeDeleteSet } from '../document/update-shape.ts';

/** What a single change may hold on its way through the room. */
export const LARGEST_CHANGE = 2_162_688;

/** Before each run of one person's structs: how many, whose, and from where on. */
const SECTION_BYTES = 24;
const NOTHING_DELETED = new Uint8Array([0]);

type Section = { readonly client: number; readonly clock: number; readonly structs: Uint8Array[] };

/** The same board in several updates, each whole by itself and none too large. Applied in any order, they make the same board. */
export function inPieces(update: Uint8Array, largest = LARGEST_CHANGE): readonly Uint8Array[] {
  if (update.length <= largest) return [update];
  const { structs, ds } = Y.decodeUpdate(update);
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
  const deletions = ds.clients.size > 0 ? [concatBytes(encodeSections([]), encodeDeleteSet(ds.clients))] : [];
  return [...pieces.map((sections) => concatBytes(encodeSections(sections), NOTHING_DELETED)), ...deletions];
}

function encodeStruct(struct: Y.Item | Y.GC | Y.Skip): Uint8Array {
  const encoder = new Y.UpdateEncoderV1();
  struct.write(encoder, 0);
  return toUint8Array(encoder.restEncoder);
}

function encodeSections(sections: readonly Section[]): Uint8Array {
  const encoder = createEncoder();
  writeVarUint(encoder, sections.length);
  for (const { client, clock, structs } of sections) {
    for (const number of [structs.length, client, clock]) writeVarUint(encoder, number);
    for (const struct of structs) writeUint8Array(encoder, struct);
  }
  return toUint8Array(encoder);
}
