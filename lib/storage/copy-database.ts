import { type DBSchema, type IDBPDatabase, openDB } from 'idb';
import type { Copy, CopyDatabase } from './second-copy.ts';

interface Schema extends DBSchema {
  /** By the names of the records. */
  copies: { key: string; value: Copy };
}

export const COPY_DATABASE = 'quendle-second-copy-v1';

/** The second copy of this origin's records, which all windows share. */
export function createCopyDatabase(): CopyDatabase {
  let opening: Promise<IDBPDatabase<Schema>> | null = null;

  async function open(): Promise<IDBPDatabase<Schema>> {
    const database = await openDB<Schema>(COPY_DATABASE, 1, {
      upgrade: (fresh) => void fresh.createObjectStore('copies'),
      blocking() {
        opening = null;
        database.close();
      },
      terminated() {
        opening = null;
      },
    });
    return database;
  }

  /** The window's one connection, until it breaks: on a full disk the engine closes it. */
  function connect(): Promise<IDBPDatabase<Schema>> {
    opening ??= open().catch((error) => {
      opening = null;
      throw error;
    });
    return opening;
  }

  /** Leaves out every record of which the database knows a later change. */
  async function change(copies: ReadonlyMap<string, Copy>, isOver: boolean): Promise<void> {
    const turn = (await connect()).transaction('copies', 'readwrite', { durability: 'strict' });
    const changeOne = async ([name, copy]: [string, Copy]) => {
      const kept = await turn.store.get(name);
      if (kept && kept.number > copy.number) return;
      await (isOver ? turn.store.delete(name) : turn.store.put(copy, name));
    };
    await Promise.all([...[...copies].map(changeOne), turn.done]);
  }

  return {
    async read() {
      const turn = (await connect()).transaction('copies');
      const [names, copies] = await Promise.all([turn.store.getAllKeys(), turn.store.getAll(), turn.done]);
      return new Map(names.map((name, index) => [name, copies[index] as Copy]));
    },
    write: (changes) => change(changes, false),
    forget: (removed) => change(removed, true),
    async replaceAll(copies) {
      const turn = (await connect()).transaction('copies', 'readwrite', { durability: 'strict' });
      const clearing = turn.store.clear();
      await Promise.all([clearing, ...[...copies].map(([name, copy]) => turn.store.put(copy, name)), turn.done]);
    },
  };
}
