import { hasExactly, isRecord } from '../../../../lib/check.ts';
import { isSameBytes, toHex, utf8 } from '../../../../lib/crypto/bytes.ts';
import { readLinkRecord, wipeConfig } from '../../../../lib/device-link/link-record.ts';
import type { Lock } from '../../../../lib/flow/lock.ts';
import { openDatabase } from '../../../../lib/storage/open-database.ts';
import {
  createSealedRecordStore,
  SEAL_BYTES,
  type SealedRecordNeeds,
  type SealedRecordStore,
} from '../../../../lib/storage/sealed-record-store.ts';

/** Begins the names of all databases that say how private groups reach home servers. Held by the window that has the link. */
export const ROOM_LINK_OWNER = 'quendle-qmls-room-link-v1';

/** The same for a keeper's grants and inboxes. */
export const GRANT_LINK_OWNER = 'quendle-qmls-grant-link-v1';

/** Holds the key that makes the names of the others: whoever reads the disk does not learn whose they are. */
const NAMES_DATABASE = `${ROOM_LINK_OWNER}:names`;
const KEYS = 'keys';
const NAMES = 'names';
/** What the key makes of this lies beside it. */
const PROVEN = 'quendle.qmls-room-link.names.v1';

const MOST_BYTES = 262_144;

/** Where this browser keeps how one account's private groups reach its home servers. */
export const roomLinkStore = (account: string, lock: Lock): SealedRecordStore => ({
  async inTurn(work) {
    const name = await roomLinkDatabaseName(account, lock);
    const purpose = `quendle.qmls-room-link.v1:${account}`;
    const refusal = 'The dedicated room connection storage could not be verified.';
    return provenStore({ name, purpose, lock }, refusal).inTurn(work);
  },
});

/** Where this browser keeps how its keeper reaches home servers for grants, and for requests about lost devices. */
export const grantLinkStore = (lock: Lock): SealedRecordStore =>
  provenStore(
    { name: GRANT_LINK_OWNER, purpose: 'quendle.qmls-grant-link.v1', lock },
    'The dedicated grant connection storage could not be verified.',
  );

function provenStore(needs: Omit<SealedRecordNeeds, 'mostBytes'>, refusal: string): SealedRecordStore {
  const store = createSealedRecordStore({ ...needs, mostBytes: MOST_BYTES + SEAL_BYTES });
  return {
    inTurn: (work) =>
      store.inTurn(async (record) => {
        // nothing is built on, or put in the place of, what cannot be read
        const kept = await readLinkRecord(record).catch((cause: unknown) => {
          throw new Error(refusal, { cause });
        });
        wipeConfig(kept);
        return work(record);
      }),
  };
}

export async function roomLinkDatabaseName(account: string, lock: Lock): Promise<string> {
  const key = await lock(NAMES_DATABASE, namesKey).catch((cause: unknown) => {
    throw new Error('Room connection naming custody could not be verified.', { cause });
  });
  return `${ROOM_LINK_OWNER}:${toHex(await codeOf(key, `room-link|${account}`))}`;
}

async function namesKey(): Promise<CryptoKey> {
  const known = await indexedDB.databases();
  const database = await openDatabase(NAMES_DATABASE, 1, { upgrade: (fresh) => void fresh.createObjectStore(KEYS) });
  try {
    const kept: unknown = await database.get(KEYS, NAMES);
    if (kept !== undefined) return await provenKey(kept);
    // under another key, an account's pairings would seem never to have been
    if (known.some(({ name }) => name !== NAMES_DATABASE && name?.startsWith(`${ROOM_LINK_OWNER}:`))) {
      throw new Error('The key that names the databases of private groups is gone.');
    }
    const key = await crypto.subtle.generateKey({ name: 'HMAC', hash: 'SHA-256', length: 256 }, false, ['sign']);
    const proof = await codeOf(key, PROVEN);
    const turn = database.transaction(KEYS, 'readwrite', { durability: 'strict' });
    await Promise.all([turn.store.add({ key, proof }, NAMES), turn.done]);
    return key;
  } finally {
    database.close();
  }
}

async function provenKey(kept: unknown): Promise<CryptoKey> {
  if (isRecord(kept) && hasExactly(kept, ['key', 'proof']) && ArrayBuffer.isView(kept.proof)) {
    const key = kept.key as CryptoKey;
    if (isSameBytes(kept.proof as Uint8Array, await codeOf(key, PROVEN))) return key;
  }
  throw new Error('The key that names the databases of private groups is damaged.');
}

const codeOf = async (key: CryptoKey, text: string): Promise<Uint8Array> =>
  new Uint8Array(await crypto.subtle.sign('HMAC', key, utf8(text)));
