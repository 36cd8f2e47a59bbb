import type { DBSchema } from 'idb';
import type { Clock } from '../flow/clock.ts';
import { createTurns } from '../flow/turns.ts';
import { removeSpareDatabase, SpareDatabaseBusyError, spareConnection } from '../storage/spare-database.ts';

/**
 * The files of one room or board that this device has sent or opened, sealed as they lie on file servers. Many servers drop what was not
 * opened for some days.
 */
export type KeptFiles = {
  /** Null for a file that is not here. Never rejects. `sender` is the member in whose message the person opens it. */
  get(hash: string, sender?: string): Promise<Blob | null>;
  /** The files that were not opened for the longest time make room for it. Never rejects: the file lies on its server, too. */
  keep(hash: string, envelope: Blob, sender?: string): Promise<void>;
  /**
   * The sender has taken the file back. It stays when the person has opened it in a message of another member, too: any member can name it in
   * a message of their own, and take that back.
   */
  forget(hash: string, sender?: string): Promise<void>;
};

export type KeptFileStore = {
  /** `place` is a room, or a person and one of their boards. */
  of(...place: readonly string[]): KeptFiles;
  /**
   * Removes all files of a place. For a person, these are the files of all their boards. Rejects while the database does not open: they go
   * once it does, unless the program ends before that.
   */
  forget(...place: readonly string[]): Promise<void>;
};

export type KeptFileNeeds = {
  readonly clock: Pick<Clock, 'nowMs'>;
  readonly storage?: Pick<StorageManager, 'estimate' | 'persisted'>;
  readonly databaseName?: string;
};

/** By place and hash. */
interface Schema extends DBSchema {
  /** A file is written once, because it may have 256 megabytes. */
  envelopes: { key: string[]; value: Blob };
  openings: { key: string[]; value: Opening };
}

type Opening = {
  readonly size: number;
  readonly openedAt: number;
  /** The members in whose messages the person has opened the file. A board's file has none. */
  readonly senders: readonly (string | undefined)[];
};

const STORES = ['envelopes', 'openings'] as const;

/** A longer film would keep the line busy for minutes, and the person would not know why. */
export const MOST_GIVEN_BACK_BYTES = 64 * 1024 ** 2;

/** From a disk that is nearly full, Chromium removes all files at once when the program has a twentieth of it. Few disks are below 32 GB. */
const MOST_BYTES = 1024 ** 3;
/** Engines grant as many bytes as the disk has, and some 10 GB at most. */
const MOST_OF_QUOTA = 0.1;
/** Where the engine has not promised that storage lasts, the keys to rooms would go with the files. */
const MOST_WITHOUT_PROMISE = 0.03;
/** So that the next files find room as well. */
const LEFT_WHEN_CROWDED = 0.9;

export function createKeptFileStore({ clock, databaseName, ...needs }: KeptFileNeeds): KeptFileStore {
  const connect = spareConnection<Schema>((fresh) => {
    for (const store of STORES) fresh.createObjectStore(store);
  }, databaseName);
  /** So that nothing is left of a room that is forgotten while one of its files is being written. */
  const inTurn = createTurns();

  async function begin() {
    const turn = (await connect()).transaction(STORES, 'readwrite');
    // a request that fails says so by itself
    turn.done.catch(() => {});
    return { turn, envelopes: turn.objectStore('envelopes'), openings: turn.objectStore('openings') };
  }

  async function write(key: string[], envelope: Blob, sender?: string): Promise<void> {
    const { storage = navigator.storage } = needs;
    const [{ quota = 0, usage = 0 }, isPromised] = await Promise.all([storage.estimate(), storage.persisted()]);
    const most = Math.min(MOST_BYTES, quota * (isPromised ? MOST_OF_QUOTA : MOST_WITHOUT_PROMISE));
    // one film must not take the place of all photos
    if (envelope.size > most / 2) return;
    const { turn, envelopes, openings } = await begin();
    const changes: Promise<unknown>[] = [turn.done];
    // to look at thousands of files takes a while, in which the message of this one waits
    if (usage + envelope.size > most) {
      const [keys, kept] = await Promise.all([openings.getAllKeys(), openings.getAll()]);
      const oldestFirst = kept.map((file, index) => ({ ...file, key: keys[index] as string[] }));
      oldestFirst.sort((a, b) => a.openedAt - b.openedAt);
      let total = kept.reduce((sum, { size }) => sum + size, envelope.size);
      for (const file of oldestFirst) {
        if (total <= most * LEFT_WHEN_CROWDED) break;
        changes.push(envelopes.delete(file.key), openings.delete(file.key));
        total -= file.size;
      }
    }
    changes.push(
      envelopes.put(envelope, key),
      openings.put({ size: envelope.size, openedAt: clock.nowMs(), senders: [sender] }, key),
    );
    await Promise.all(changes);
  }

  /** A full disk does not take the removal of one file, and what people have taken back must not stay: then all files go. */
  const remove = (work: () => Promise<void>): Promise<void> =>
    inTurn(() =>
      work().catch((error) => {
        if (!(error instanceof SpareDatabaseBusyError)) return removeSpareDatabase();
        // nothing says that the disk is full, so the other files stay, and the caller does not wait, but hears that nothing is gone yet
        const again = () => remove(work);
        error.opening.then(again, again).catch((reason) => console.warn('Copies of files stay:', reason));
        throw error;
      }),
    );

  async function noteOpening(key: string[], sender?: string): Promise<void> {
    const { turn, openings } = await begin();
    const known = await openings.get(key);
    const senders = new Set(known?.senders);
    if (sender !== undefined) senders.add(sender);
    const opening = known && { ...known, openedAt: clock.nowMs(), senders: [...senders] };
    await Promise.all([opening && openings.put(opening, key), turn.done]);
  }

  return {
    of: (...place) => ({
      async get(hash, sender) {
        const key = [...place, hash];
        try {
          const { store, done } = (await connect()).transaction('envelopes');
          const [envelope] = await Promise.all([store.get(key), done]);
          // a full disk still gives what it has
          if (envelope) noteOpening(key, sender).catch(() => {});
          return envelope ?? null;
        } catch (error) {
          console.warn('The copy of a file could not be read:', error);
          return null;
        }
      },
      keep: (hash, envelope, sender) =>
        inTurn(() => write([...place, hash], envelope, sender)).catch((error) =>
          console.warn('A file is not kept on this device:', error),
        ),
      forget: (hash, sender) =>
        remove(async () => {
          const key = [...place, hash];
          const { turn, envelopes, openings } = await begin();
          const known = await openings.get(key);
          const others = known?.senders.filter((each) => each !== sender) ?? [];
          const isSenders = known !== undefined && others.length < known.senders.length;
          const changes: Promise<unknown>[] = [turn.done];
          if (isSenders && others.length > 0) changes.push(openings.put({ ...known, senders: others }, key));
          else if (isSenders) changes.push(envelopes.delete(key), openings.delete(key));
          await Promise.all(changes);
        }),
    }),
    forget: (...place) =>
      remove(async () => {
        const { turn, envelopes, openings } = await begin();
        const all = IDBKeyRange.bound([...place], [...place, []]);
        await Promise.all([envelopes.delete(all), openings.delete(all), turn.done]);
      }),
  };
}
