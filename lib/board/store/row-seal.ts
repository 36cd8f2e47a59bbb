import { createDecoder, readAny } from 'lib0/decoding';
import { createEncoder, toUint8Array, writeAny } from 'lib0/encoding';
import { isRecord } from '../../check.ts';
import { toHex } from '../../crypto/bytes.ts';
import { hkdfSha256, hmacSha256 } from '../../crypto/hash.ts';
import { createSeal, SealedRecordError } from '../../storage/seal.ts';
import type { Row } from './row-types.ts';
import { KEY_PATHS, OUTBOX_INDEXES, type StoreName } from './schema.ts';

/** A row as it lies on the disk. A search there finds no text, keys or links, and not who is on a board. */
export type StoredRow = { readonly box?: Uint8Array; readonly [field: string]: unknown };

export type RowSeal = {
  close<Store extends StoreName>(store: Store, row: Omit<Row<Store>, 'id'> | Row<Store>): StoredRow;
  /** Throws `SealedRecordError` for a row that was changed or moved. */
  open<Store extends StoreName>(store: Store, stored: StoredRow): Row<Store>;
  /** The part of a key as it lies on the disk. */
  hide(store: StoreName, field: string, value: unknown): unknown;
};

/** Mere clocks, counts, ids and relays. */
const OPEN_STORES: ReadonlySet<StoreName> = new Set([
  'entered',
  'seen',
  'clients',
  'voided',
  'hi',
  'cursors',
  'relays',
  'receiverRates',
  'receiverWholes',
] as const);

/** What is sealed already: events, as they lie on relays, and files, as they lie on servers. */
const OPEN_FIELDS: Partial<Record<StoreName, readonly string[]>> = {
  device: ['envelope'],
  judged: ['event'],
  signed: ['event', 'bytes'],
  inbox: ['event'],
  future: ['event'],
  outbox: Object.values(OUTBOX_INDEXES).flat(),
};

/** Parts of keys that name people. */
const HIDDEN_FIELDS: Partial<Record<StoreName, string>> = { device: 'id', registry: 'participant' };

const PUBLIC_KEYS = /[0-9a-f]{64}/g;

/** Takes the key over: the caller's copy is wiped. */
export function createRowSeal(storeKey: Uint8Array): RowSeal {
  const nameKey = hkdfSha256(storeKey, 'plosket/row-names');
  const seal = createSeal(storeKey);

  /** Hides the public keys in a text, and only these, so that rows can still be asked for by how their ids begin. */
  const hide = (store: StoreName, field: string, value: unknown) =>
    HIDDEN_FIELDS[store] === field && typeof value === 'string'
      ? value.replaceAll(PUBLIC_KEYS, (person) => toHex(hmacSha256(nameKey, person)))
      : value;

  return {
    hide,
    close(store, row) {
      if (OPEN_STORES.has(store))
        return Object.fromEntries(Object.entries(row).map(([field, value]) => [field, alone(value)]));
      const open = new Set<string>([...KEY_PATHS[store], ...(OPEN_FIELDS[store] ?? [])]);
      const fields = Object.entries(row);
      const outside = fields
        .filter(([field]) => open.has(field))
        .map(([field, value]) => [field, alone(hide(store, field, value))]);
      const inside = fields.filter(([field]) => !open.has(field) || field === HIDDEN_FIELDS[store]);
      const stored: StoredRow = Object.fromEntries(outside);
      return { ...stored, box: seal.seal(nameOf(store, stored), encode(Object.fromEntries(inside))) };
    },
    open<Store extends StoreName>(store: Store, stored: StoredRow) {
      if (OPEN_STORES.has(store)) return stored as Row<Store>;
      const { box, ...outside } = stored;
      if (!box) throw new SealedRecordError();
      return { ...outside, ...decode(seal.open(nameOf(store, stored), box)) } as Row<Store>;
    },
  };
}

/** The ids of `outbox` come from the database, after the row is sealed. */
const nameOf = (store: StoreName, stored: StoredRow) =>
  JSON.stringify([store, ...(store === 'outbox' ? ['boardId'] : KEY_PATHS[store]).map((field) => stored[field])]);

function encode(fields: object): Uint8Array {
  const encoder = createEncoder();
  writeAny(encoder, toPlain(fields) as never);
  return toUint8Array(encoder);
}

/** Bytes that are a part of others, such as those of an opened row, would take all of these to the disk. */
const alone = (value: unknown) => (value instanceof Uint8Array ? value.slice() : value);

const decode = (bytes: Uint8Array) => readAny(createDecoder(bytes)) as object;

/** The library would write a map, a date or the bytes of another window as an object without its content. */
function toPlain(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) {
    if (typeof value === 'function' || typeof value === 'symbol') throw new Error(`A ${typeof value} cannot be kept.`);
    return value;
  }
  if (value instanceof Uint8Array) return value;
  if (ArrayBuffer.isView(value)) return new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
  if (Array.isArray(value)) return value.map(toPlain);
  if (!isRecord(value)) throw new Error(`A ${Object.prototype.toString.call(value)} cannot be kept.`);
  return Object.fromEntries(Object.entries(value).map(([field, each]) => [field, toPlain(each)]));
}
