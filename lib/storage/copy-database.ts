import type { DBSchema, IDBPDatabase } from 'idb';
import { openDatabase } from './open-database.ts';
import type { Copy, CopyDatabase } from './second-copy.ts';

interface Schema extends DBSchema {
  /** By the name of the record. */
  copies: { key: string; value: Copy };
}

export const COPY_DATABASE = 'quendle-second-copy-v1';

/** The database with the second copy of this origin's records. All windows share it. */
export function createCopyDatabase(): CopyDatabase {
  let opening: Promise<IDBPDatabase<Schema>> | null = null;

  async function open(): Promise<IDBPDatabase<Schema>> {
    const database = await openDatabase<Schema>(COPY_DATABASE, 1, {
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

  /** Returns the window's one connection until it breaks: the engine closes it when the disk is full. */
  function connect(): Promise<IDBPDatabase<Schema>> {
    opening ??= open().catch((error) => {
      opening = null;
      throw error;
    });
    return opening;
  }

  /** Leaves out every record of which the database has a later change. */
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
