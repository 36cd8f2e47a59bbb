import { createDecoder, readVarUint } from 'lib0/decoding';
import { createEncoder, toUint8Array, writeVarUint } from 'lib0/encoding';
import * as Y from 'yjs';
import { isFiniteNumber, isRecord } from '../../check.ts';
import { messageOf } from '../../message-of.ts';
import { MAX_CLOCK } from '../encoding/kinds.ts';
// all that applies changes of others to a board begins here
import './late-writes.ts';

/** The clocks of each client id that an update writes. `end` is the first clock that it leaves free. */
export type ClockRanges = ReadonlyMap<number, { readonly start: number; readonly end: number }>;

export type CheckedShape =
  { readonly ok: true; readonly ranges: ClockRanges } | { readonly ok: false; readonly reason: string };

export type StrippedUpdate =
  { readonly ok: true; readonly stripped: Uint8Array } | { readonly ok: false; readonly reason: string };

type Struct = ReturnType<typeof Y.decodeUpdate>['structs'][number];

const MAX_UPDATE_STRUCTS = 2 ** 22;

/** The names of the maps in a board's document. */
export const BOARD_MAPS: ReadonlySet<string> = new Set(['meta', 'columns', 'labels', 'records', 'views']);

/** How deep lists and objects may be nested. Browser engines differ in how much deeper they could follow. */
const MAX_VALUE_DEPTH = 32;

/**
 * The greatest depth of maps. A board's own maps lie in three others at most; some thousands deep, no device could read the board any more.
 */
export const MAX_MAP_DEPTH = 32;

/**
 * Takes only updates that the board document's own operations write. What one device has taken, all devices have to live with, also when
 * they compare their boards and write them out as a whole. Never throws.
 */
export function checkUpdateShape(update: Uint8Array): CheckedShape {
  try {
    return check(update);
  } catch (error) {
    return refused(`undecodable update: ${messageOf(error)}`);
  }
}

/** Takes the deletions out of an edit: each device that applies a newer value removes the older one by itself. */
export function stripDeleteSet(update: Uint8Array): StrippedUpdate {
  try {
    const deletions = encodeDeleteSet(Y.decodeUpdate(update).ds.clients);
    const structsEnd = update.length - deletions.length;
    if (deletions.some((byte, index) => byte !== update[structsEnd + index])) {
      return refused('update does not end with its own re-encoded delete set (non-canonical delete-set encoding)');
    }
    const stripped = update.slice(0, structsEnd + 1);
    stripped[structsEnd] = 0;
    return { ok: true, stripped };
  } catch (error) {
    return refused(`undecodable update: ${messageOf(error)}`);
  }
}

function check(update: Uint8Array): CheckedShape {
  const { structs, ds } = Y.decodeUpdate(update);
  if (ds.clients.size > 0) return refused('delete set is not empty');
  if (structs.length === 0) return refused('update carries no structs');
  if (structs.length > MAX_UPDATE_STRUCTS) {
    return refused(`struct count ${structs.length} exceeds ${MAX_UPDATE_STRUCTS}`);
  }
  const ranges = new Map<number, { start: number; end: number }>();
  for (const struct of structs) {
    const { client, clock } = struct.id;
    const reason = placeFault(struct, ranges.get(client)?.end ?? clock) ?? contentFault(struct);
    if (reason) return refused(reason);
    ranges.set(client, { start: ranges.get(client)?.start ?? clock, end: clock + struct.length });
  }
  // the library would keep only the second of two sections for one client, and wait for the first for good
  const sections = readVarUint(createDecoder(update));
  return sections === ranges.size ? { ok: true, ranges } : refused('a client id has more than one section');
}

export function placeFault(struct: Struct, expected: number): string | null {
  const { id, length } = struct;
  const bounds = `out of bounds (0..${MAX_CLOCK})`;
  if (struct instanceof Y.Skip) return 'update contains a Skip struct';
  if (id.clock > MAX_CLOCK) return `clock ${id.clock} ${bounds}`;
  if (length > MAX_CLOCK) return `struct length ${length} ${bounds}`;
  // the library loses its way among structs of length 0
  if (length === 0) return 'struct without length';
  // beyond this clock, no state vector could say how far the board has come
  if (id.clock + length > MAX_CLOCK) return `clock ${id.clock + length} ${bounds}`;
  if (id.clock === expected) return null;
  return `client ${id.client} has a gap or overlap at clock ${id.clock} (expected ${expected})`;
}

export function contentFault(struct: Struct): string | null {
  if (!(struct instanceof Y.Item)) return null;
  const { id, origin, rightOrigin, parent, parentSub, content } = struct;
  const isLater = (other: unknown) => other instanceof Y.ID && other.client === id.client && other.clock >= id.clock;
  if (isLater(origin) || isLater(parent)) return 'struct builds on a later one';
  // a struct with an origin lies in the same place as its origin
  if (rightOrigin || (!origin && parentSub === null)) return 'struct is no entry of a map';
  if (typeof parent === 'string' && !BOARD_MAPS.has(parent)) return 'struct lies outside the board';
  return isBoardContent(content) ? null : 'struct holds what no board has';
}

function isBoardContent(content: Y.Item['content']): boolean {
  if (content instanceof Y.ContentType) return content.type instanceof Y.Map;
  if (content instanceof Y.ContentAny) return content.arr.length === 1 && isValue(content.arr[0], 0);
  return content instanceof Y.ContentDeleted;
}

function isValue(value: unknown, depth: number): boolean {
  if (value === null || typeof value === 'string' || typeof value === 'boolean' || isFiniteNumber(value)) return true;
  if (depth === MAX_VALUE_DEPTH || !(Array.isArray(value) || isRecord(value))) return false;
  return Object.values(value).every((each) => isValue(each, depth + 1));
}

/** Writes deletions in the library's own form. */
export function encodeDeleteSet(clients: ReadonlyMap<number, readonly { clock: number; len: number }[]>): Uint8Array {
  const encoder = createEncoder();
  writeVarUint(encoder, clients.size);
  for (const [client, ranges] of Array.from(clients).sort(([a], [b]) => b - a)) {
    writeVarUint(encoder, client);
    writeVarUint(encoder, ranges.length);
    for (const { clock, len } of ranges) {
      writeVarUint(encoder, clock);
      writeVarUint(encoder, len);
    }
  }
  return toUint8Array(encoder);
}

const refused = (reason: string) => ({ ok: false, reason }) as const;
