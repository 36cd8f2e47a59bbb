import { type IDBPDatabase, openDB } from 'idb';
import { isHexKey, isRecord } from '../../check.ts';
import { fromUtf8, toHex, utf8, wipe } from '../../crypto/bytes.ts';
import type { Lock } from '../../flow/lock.ts';
import { openWith, type SealedBytes, sealWith } from '../../storage/device-key.ts';
import type { VaultContext } from './record-access.ts';
import { refused, type VaultResult } from './vault-result.ts';

/** A persona's device and permissions as they were kept before there were witnesses. They are not checked yet. */
export type LegacyCustody = { readonly device: unknown; readonly policy: unknown };

/** What previews of private groups kept in this browser, with no witness behind it. */
export interface LegacyDeviceVault {
  /**
   * Hands over what the persona has there, for this installation alone: the same device must not sign in two places. When
   * `adopt` fails, it can be done again.
   */
  migrateTo<T>(
    context: VaultContext,
    installation: string,
    adopt: (custody: LegacyCustody) => Promise<VaultResult<T>>,
  ): Promise<VaultResult<T>>;
}

type Keys = { readonly seal: CryptoKey; readonly name: CryptoKey };
type Kind = 'installation' | 'device' | 'policy' | 'migration';

const LEGACY_DATABASE = 'quendle-mls-vault-v1';
const PURPOSE = 'quendle.mls-vault.v1';

export const createLegacyVault = (lock: Lock, name = LEGACY_DATABASE): LegacyDeviceVault => ({
  migrateTo: ({ persona, current }, installation, adopt) =>
    lock(LEGACY_DATABASE, async () => {
      const database = await openDB(name, 1, {
        upgrade(fresh) {
          fresh.createObjectStore('keys');
          fresh.createObjectStore('records', { keyPath: 'name' });
        },
      });
      try {
        const records = await openRecords(database, persona);
        const migration = await records.read('migration');
        const isElsewhere = migration !== null && !(isRecord(migration) && migration.installation === installation);
        if (isElsewhere) throw new Error('The legacy MLS vault is bound to another migration.');
        const device = await records.read('device');
        if (device === null) throw new Error('The legacy MLS device is missing.');
        const policy = (await records.read('policy')) ?? { approved: [], revoked: [] };
        if (!current()) return refused('stale');
        if (migration === null) await records.write('migration', { installation });
        return await adopt({ device, policy });
      } finally {
        database.close();
      }
    }),
});

async function openRecords(database: IDBPDatabase, persona: string) {
  const keys: Partial<Keys> | undefined = await database.get('keys', 'vault');
  if (!keys?.seal || !keys.name) throw new Error('The legacy MLS vault keys are missing.');
  const { seal, name } = keys;

  async function rowName(kind: Kind, of: string): Promise<string> {
    const text = utf8([PURPOSE, 'name', kind, of].join('|'));
    return toHex(new Uint8Array(await crypto.subtle.sign('HMAC', name, text)));
  }

  /** Null when there is none. */
  async function read(kind: Kind, of: string, place: Uint8Array): Promise<unknown> {
    const row: unknown = await database.get('records', await rowName(kind, of));
    if (row === undefined) return null;
    const sealed = readSealed(row);
    if (!sealed) throw new Error('An MLS vault record is malformed.');
    let plain: Uint8Array | null = null;
    try {
      plain = await openWith(seal, sealed, place);
      return JSON.parse(fromUtf8(plain));
    } catch (cause) {
      throw new Error('An MLS vault record could not be opened.', { cause });
    } finally {
      wipe(plain);
    }
  }

  const vault = await read('installation', '', placeOf('installation', '', ''));
  if (!isHexKey(vault)) throw new Error('The legacy MLS installation is missing.');

  return {
    read: (kind: Kind) => read(kind, persona, placeOf(kind, persona, vault)),
    async write(kind: Kind, value: unknown): Promise<void> {
      const sealed = await sealWith(seal, utf8(JSON.stringify(value)), placeOf(kind, persona, vault));
      const row = { name: await rowName(kind, persona), version: 1, ...sealed };
      const turn = database.transaction('records', 'readwrite', { durability: 'strict' });
      await Promise.all([turn.store.put(row), turn.done]);
    },
  };
}

/** Sealed into each record: what was moved to another place does not open. */
const placeOf = (kind: Kind, persona: string, installation: string): Uint8Array =>
  utf8([PURPOSE, kind, persona, installation, 1].join('|'));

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
