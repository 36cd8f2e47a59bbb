import type { DBSchema } from 'idb';
import type { Clock } from '../flow/clock.ts';
import { createTurns } from '../flow/turns.ts';
import { databaseConnection } from '../storage/database-connection.ts';

/**
 * The files of one room or board that this device has sent or opened, sealed as they lie on file servers. Many servers drop what was not
 * opened for some days.
 */
export type KeptFiles = {
  /** Null for a file that is not here. Never rejects. */
  get(hash: string): Promise<Blob | null>;
  /** The files that were not opened for the longest time make room for it. Never rejects: the file lies on its server, too. */
  keep(hash: string, envelope: Blob): Promise<void>;
  forget(hash: string): Promise<void>;
};

export type KeptFileStore = {
  /** `place` is a room, or a person and one of their boards. */
  of(...place: readonly string[]): KeptFiles;
  /** Removes all files of a place. For a person, these are the files of all their boards. */
  forget(...place: readonly string[]): Promise<void>;
};

export type KeptFileNeeds = {
  readonly clock: Pick<Clock, 'nowMs'>;
  /** The bytes that the engine grants to all that the program keeps. */
  readonly quota?: () => Promise<number>;
  readonly databaseName?: string;
};

/** By place and hash. */
interface Schema extends DBSchema {
  /** A file is written once, because it may have 256 megabytes. */
  envelopes: { key: string[]; value: Blob };
  openings: { key: string[]; value: { readonly size: number; readonly openedAt: number } };
}

const STORES = ['envelopes', 'openings'] as const;

/** A longer film would keep the line busy for minutes, and the person would not know why. */
export const MOST_GIVEN_BACK_BYTES = 64 * 1024 ** 2;

const MOST_BYTES = 1024 ** 3;
/**
 * On a full disk, Chromium removes all that the program has kept, with the keys to its rooms, when that is a twentieth of the disk or more.
 * It grants as many bytes as the disk has, and 10 GB at most.
 */
const MOST_OF_QUOTA = 0.03;

const engineQuota = async () => (await navigator.storage.estimate()).quota ?? 0;

export function createKeptFileStore({
  clock,
  quota = engineQuota,
  databaseName = 'quendle-kept-files-v1',
}: KeptFileNeeds): KeptFileStore {
  const connect = databaseConnection<Schema>(databaseName, 1, (fresh) => {
    for (const store of STORES) fresh.createObjectStore(store);
  });
  /** So that nothing is left of a room that is forgotten while one of its files is being written. */
  const inTurn = createTurns();

  async function begin() {
    const turn = (await connect()).transaction(STORES, 'readwrite');
    return { turn, envelopes: turn.objectStore('envelopes'), openings: turn.objectStore('openings') };
  }

  async function write(key: string[], envelope: Blob): Promise<void> {
    const most = Math.min(MOST_BYTES, (await quota()) * MOST_OF_QUOTA);
    if (envelope.size > most) return;
    const { turn, envelopes, openings } = await begin();
    const [keys, kept] = await Promise.all([openings.getAllKeys(), openings.getAll()]);
    const oldestFirst = kept.map((file, index) => ({ ...file, key: keys[index] as string[] }));
    oldestFirst.sort((a, b) => a.openedAt - b.openedAt);
    const changes: Promise<unknown>[] = [turn.done];
    let total = kept.reduce((sum, { size }) => sum + size, envelope.size);
    for (const file of oldestFirst) {
      if (total <= most) break;
      changes.push(envelopes.delete(file.key), openings.delete(file.key));
      total -= file.size;
    }
    changes.push(envelopes.put(envelope, key), openings.put({ size: envelope.size, openedAt: clock.nowMs() }, key));
    await Promise.all(changes);
  }

  const forget = (...place: readonly string[]) =>
    inTurn(async () => {
      const { turn, envelopes, openings } = await begin();
      const all = IDBKeyRange.bound([...place], [...place, []]);
      await Promise.all([envelopes.delete(all), openings.delete(all), turn.done]);
    });

  return {
    of: (...place) => ({
      async get(hash) {
        try {
          const key = [...place, hash];
          const { turn, envelopes, openings } = await begin();
          const envelope = await envelopes.get(key);
          const opening = envelope && openings.put({ size: envelope.size, openedAt: clock.nowMs() }, key);
          await Promise.all([opening, turn.done]);
          return envelope ?? null;
        } catch (error) {
          console.warn('The copy of a file could not be read:', error);
          return null;
        }
      },
      keep: (hash, envelope) =>
        inTurn(() => write([...place, hash], envelope)).catch((error) =>
          console.warn('A file is not kept on this device:', error),
        ),
      forget: (hash) => forget(...place, hash),
    }),
    forget,
  };
}
