import { type IDBPDatabase, openDB } from 'idb';
import { isHexKey, isRecord } from '../../check.ts';
import { fromUtf8, randomBytes, toHex, utf8, wipe } from '../../crypto/bytes.ts';
import { makeSealingKey, openWith, type SealedBytes, sealWith } from '../../storage/device-key.ts';

/** The sealed records that previews of private groups kept in this browser, before there were witnesses. */

type Keys = { readonly seal: CryptoKey; readonly name: CryptoKey };
type Kind = 'installation' | 'device' | 'policy' | 'journal' | 'migration';
type Values = { readonly [kind in Kind]?: unknown };

/** One persona's records. */
export type LegacyRecords = {
  readonly installation: string;
  /** Null when there is none. */
  read(kind: Kind): Promise<unknown>;
  /** Either all of it is kept, or nothing. */
  write(values: Values): Promise<void>;
  remove(kinds: readonly Kind[]): Promise<void>;
};

/** Also the name of the lock that each use holds. */
export const LEGACY_DATABASE = 'quendle-mls-vault-v1';
const PURPOSE = 'quendle.mls-vault.v1';

/** With `isNew`, a browser that never had such records gets its keys. */
export async function withLegacyRecords<T>(
  name: string,
  persona: string,
  work: (records: LegacyRecords) => Promise<T>,
  { isNew = false } = {},
): Promise<T> {
  const database = await openDB(name, 1, {
    upgrade(fresh) {
      fresh.createObjectStore('keys');
      fresh.createObjectStore('records', { keyPath: 'name' });
    },
  });
  try {
    const keys = await readKeys(database, isNew);
    const ofVault = sealedRecords(database, keys, '', '');
    let installation = await ofVault.read('installation');
    if (installation === null && isNew) {
      installation = toHex(randomBytes(32));
      await ofVault.write({ installation });
    }
    if (!isHexKey(installation)) throw new Error('The legacy MLS installation is missing.');
    return await work({ installation, ...sealedRecords(database, keys, persona, installation) });
  } finally {
    database.close();
  }
}

async function readKeys(database: IDBPDatabase, isNew: boolean): Promise<Keys> {
  const kept: Partial<Keys> | undefined = await database.get('keys', 'vault');
  if (kept?.seal && kept.name) return { seal: kept.seal, name: kept.name };
  // what was sealed under a key that is lost must not seem never to have been there
  if (kept || !isNew) throw new Error('The legacy MLS vault keys are missing.');
  const hmac = { name: 'HMAC', hash: 'SHA-256', length: 256 };
  const made = { seal: await makeSealingKey(), name: await crypto.subtle.generateKey(hmac, false, ['sign']) };
  const turn = database.transaction('keys', 'readwrite', { durability: 'strict' });
  await Promise.all([turn.store.put(made, 'vault'), turn.done]);
  return made;
}

function sealedRecords(
  database: IDBPDatabase,
  { seal, name }: Keys,
  persona: string,
  installation: string,
): Omit<LegacyRecords, 'installation'> {
  async function rowName(kind: Kind): Promise<string> {
    const text = utf8([PURPOSE, 'name', kind, persona].join('|'));
    return toHex(new Uint8Array(await crypto.subtle.sign('HMAC', name, text)));
  }

  /** Sealed into each record: what was moved to another place does not open. */
  const placeOf = (kind: Kind) => utf8([PURPOSE, kind, persona, installation, 1].join('|'));

  async function sealedRow(kind: Kind, value: unknown) {
    const plain = utf8(JSON.stringify(value));
    try {
      return { name: await rowName(kind), version: 1, ...(await sealWith(seal, plain, placeOf(kind))) };
    } finally {
      wipe(plain);
    }
  }

  return {
    async read(kind) {
      const row: unknown = await database.get('records', await rowName(kind));
      if (row === undefined) return null;
      const sealed = readSealed(row);
      if (!sealed) throw new Error('An MLS vault record is malformed.');
      let plain: Uint8Array | null = null;
      try {
        plain = await openWith(seal, sealed, placeOf(kind));
        return JSON.parse(fromUtf8(plain));
      } catch (cause) {
        throw new Error('An MLS vault record could not be opened.', { cause });
      } finally {
        wipe(plain);
      }
    },

    async write(values) {
      const rows = await Promise.all(Object.entries(values).map(([kind, value]) => sealedRow(kind as Kind, value)));
      const turn = database.transaction('records', 'readwrite', { durability: 'strict' });
      await Promise.all([...rows.map((row) => turn.store.put(row)), turn.done]);
    },

    async remove(kinds) {
      const names = await Promise.all(kinds.map(rowName));
      const turn = database.transaction('records', 'readwrite', { durability: 'strict' });
      await Promise.all([...names.map((each) => turn.store.delete(each)), turn.done]);
    },
  };
}

function readSealed(row: unknown): SealedBytes | null {
  if (!isRecord(row) || row.version !== 1) return null;
  const [nonce, ciphertext] = [row.nonce, row.ciphertext].map(readBytes);
  return nonce?.length === 12 && ciphertext ? { nonce, ciphertext } : null;
}

/** The engine gives sealed bytes as a bare buffer. */
function readBytes(value: unknown): Uint8Array | null {
  if (ArrayBuffer.isView(value)) return new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
  const isBuffer = Object.prototype.toString.call(value) === '[object ArrayBuffer]';
  return isBuffer ? new Uint8Array(value as ArrayBuffer) : null;
}
