import type { IDBPDatabase } from 'idb';
import { isRecord } from '../../check.ts';
import { isSameBytes, utf8, wipe } from '../../crypto/bytes.ts';
import type { Owner } from '../../flow/attempt.ts';
import type { Clock } from '../../flow/clock.ts';
import type { Lock } from '../../flow/lock.ts';
import { inTime } from '../../flow/until-aborted.ts';
import { deviceKey, KEYS, keptDeviceKey, openWith, type SealedBytes, sealWith } from '../../storage/device-key.ts';
import { openDatabase } from '../../storage/open-database.ts';
import { ensure } from './ensure.ts';
import { DAMAGED, decodeCustody, decodeEarlierGrants, encodeCustody, type GrantCustody } from './grant-custody.ts';

/** The sealed record of a keeper's grants, in a database of its own. */
export interface GrantStore {
  /** An older program has kept this window from shutting it out. The engine opens the database for no window until that one closes it. */
  readonly isBlocked: boolean;
  /** Runs the work while no other window uses the grants. */
  inTurn<T>(owner: Owner, work: (record: GrantRecord) => Promise<T>): Promise<T>;
  /** Shuts out all programs that know only the first form of the database, unless one of them has it open. */
  shutOut(owner: Owner): Promise<'done' | 'blocked'>;
}

/** Only valid during its turn. */
export interface GrantRecord {
  read(): Promise<GrantCustody>;
  /** Replaces the whole record. Fails when the record is no longer what was read in this turn. */
  write(custody: GrantCustody): Promise<void>;
}

export type GrantStoreNeeds = { readonly lock: Lock; readonly clock: Clock };

type Kept = SealedBytes & { readonly key: string; readonly version: number };

export const GRANTS_DATABASE = 'quendle-qmls-grants-v1';
export const NOT_READY = 'The QMLS grant writer barrier is not ready.';
const OLDER_PROGRAM = 'An older window of this program uses these grants. Close it first.';
const LONGEST_WAIT_MS = 10_000;

const RECORDS = 'records';
const ACTIVE = 'active';
const EARLIER = 1;
const FENCED = 2;
const purposeOf = (version: number) => utf8(`quendle.qmls-grant-ledger.v${version}`);
const MOST_BYTES = 2_097_408 + 16;

export function createGrantStore({ lock, clock }: GrantStoreNeeds): GrantStore {
  let isBlocked = false;

  const inLock = <T>(owner: Owner, work: () => Promise<T>): Promise<T> =>
    lock(GRANTS_DATABASE, async () => {
      ensure(owner.current(), NOT_READY);
      return work();
    });

  return {
    get isBlocked() {
      return isBlocked;
    },

    inTurn: (owner, work) =>
      inLock(owner, async () => {
        const database = await openFor(owner, clock);
        try {
          return await work(recordIn(database, owner));
        } finally {
          database.close();
        }
      }),

    shutOut: (owner) =>
      inLock(
        owner,
        () =>
          new Promise((resolve, reject) => {
            const opened = openDatabase(GRANTS_DATABASE, FENCED, {
              upgrade(_database, _before, _after, turn) {
                if (!isBlocked && owner.current()) return;
                // the caller was told already that it did not happen
                turn.done.catch(() => {});
                turn.abort();
              },
              blocked() {
                isBlocked = true;
                resolve('blocked');
              },
            });
            opened
              .then((database) => database.close())
              .then(() => resolve('done'), reject)
              .finally(() => {
                isBlocked = false;
              });
          }),
      ),
  };
}

/** Opens the database in the form that it has. */
async function openFor(owner: Owner, clock: Clock): Promise<IDBPDatabase> {
  const opening = openDatabase(GRANTS_DATABASE, undefined, {
    upgrade(fresh) {
      fresh.createObjectStore(KEYS);
      fresh.createObjectStore(RECORDS, { keyPath: 'key' });
    },
  });
  const database = await inTime(clock, LONGEST_WAIT_MS, OLDER_PROGRAM, () => opening, owner.signal).catch((error) => {
    // it may still open later, when no caller waits for it
    opening.then((late) => late.close()).catch(() => {});
    throw error;
  });
  const isKnown =
    [EARLIER, FENCED].includes(database.version) && String([...database.objectStoreNames]) === `${KEYS},${RECORDS}`;
  if (isKnown) return database;
  database.close();
  throw new Error(DAMAGED);
}

function recordIn(database: IDBPDatabase, owner: Owner): GrantRecord {
  let found: Kept | null = null;
  return {
    async read() {
      found = readKept(await database.get(RECORDS, ACTIVE));
      const key = await keptDeviceKey(database);
      ensure(owner.current(), NOT_READY);
      if (!found) {
        ensure(database.version === EARLIER, DAMAGED);
        return { phase: 'open', fence: '', records: [], storageScopes: [] };
      }
      ensure(key && (found.version === FENCED || database.version === EARLIER), DAMAGED);
      const plain = await openWith(key, found, purposeOf(found.version)).catch((cause: unknown) => {
        throw new Error(DAMAGED, { cause });
      });
      try {
        const custody = found.version === FENCED ? decodeCustody(plain) : decodeEarlierGrants(plain);
        ensure(custody.phase !== 'ready' || database.version === FENCED, DAMAGED);
        return custody;
      } finally {
        wipe(plain);
      }
    },

    async write(custody) {
      const plain = encodeCustody(custody);
      try {
        // what could not be read again would be lost
        decodeCustody(plain);
        const sealed = await sealWith(await deviceKey(database), plain, purposeOf(FENCED));
        ensure(owner.current(), NOT_READY);
        const turn = database.transaction(RECORDS, 'readwrite', { durability: 'strict' });
        const isAsRead = isSameRecord(readKept(await turn.store.get(ACTIVE)), found);
        if (isAsRead) await turn.store.put({ key: ACTIVE, version: FENCED, ...sealed });
        await turn.done;
        ensure(isAsRead, DAMAGED);
      } finally {
        wipe(plain);
      }
    },
  };
}

function readKept(value: unknown): Kept | null {
  if (value === undefined) return null;
  const { version, nonce, ciphertext } = isRecord(value) ? value : {};
  const isSealed = ArrayBuffer.isView(nonce) && ArrayBuffer.isView(ciphertext) && ciphertext.byteLength <= MOST_BYTES;
  ensure(isSealed && (version === EARLIER || version === FENCED), DAMAGED);
  return value as Kept;
}

const isSameRecord = (one: Kept | null, other: Kept | null): boolean =>
  one && other
    ? one.version === other.version &&
      isSameBytes(one.nonce, other.nonce) &&
      isSameBytes(one.ciphertext, other.ciphertext)
    : one === other;
