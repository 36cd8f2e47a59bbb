import { createDecoder, hasContent, readVarUint } from 'lib0/decoding';
import { createEncoder, toUint8Array, writeVarUint } from 'lib0/encoding';
import * as Y from 'yjs';
import { messageOf } from '../../message-of.ts';

/** How far a document has come with each client id: its next clock. */
export type StateVector = ReadonlyMap<number, number>;

export type DecodedStateVector =
  { readonly ok: true; readonly entries: StateVector } | { readonly ok: false; readonly reason: string };

/** Writes the same bytes on every device. The library's own encoding has no fixed order. */
export function encodeCanonicalStateVector(entries: StateVector): Uint8Array {
  const encoder = createEncoder();
  writeVarUint(encoder, entries.size);
  for (const [client, clock] of Array.from(entries).sort(([a], [b]) => a - b)) {
    writeVarUint(encoder, client);
    writeVarUint(encoder, clock);
  }
  return toUint8Array(encoder);
}

export const canonicalStateVector = (doc: Y.Doc): Uint8Array =>
  encodeCanonicalStateVector(Y.decodeStateVector(Y.encodeStateVector(doc)));

/** Reads a state vector, and takes only the very bytes that `encodeCanonicalStateVector` writes. Never throws. */
export function decodeCanonicalStateVector(bytes: unknown): DecodedStateVector {
  if (!isBytes(bytes)) return refused('canonical state vector must be bytes');
  try {
    return decode(bytes);
  } catch (error) {
    return refused(`malformed canonical state vector: ${messageOf(error)}`);
  }
}

function decode(bytes: Uint8Array): DecodedStateVector {
  const decoder = createDecoder(bytes);
  const count = readVarUint(decoder);
  if (!Number.isSafeInteger(count) || count > Math.floor(bytes.length / 2)) {
    return refused('canonical state vector entry count exceeds its bytes');
  }
  const entries = new Map<number, number>();
  let previous = -1;
  for (let index = 0; index < count; index++) {
    const client = readVarUint(decoder);
    if (!Number.isSafeInteger(client)) return refused(`client at entry ${index} is not a safe integer`);
    if (client <= previous) return refused(`client ids not strictly ascending at entry ${index}`);
    const clock = readVarUint(decoder);
    if (!Number.isSafeInteger(clock)) return refused(`clock at entry ${index} is not a safe integer`);
    entries.set(client, clock);
    previous = client;
  }
  if (hasContent(decoder)) return refused('trailing bytes after declared entry count');
  const written = encodeCanonicalStateVector(entries);
  const isSame = written.length === bytes.length && written.every((byte, index) => byte === bytes[index]);
  return isSame ? { ok: true, entries } : refused('non-canonical varuint encoding');
}

const isBytes = (value: unknown): value is Uint8Array => ArrayBuffer.isView(value);

const refused = (reason: string): DecodedStateVector => ({ ok: false, reason });
