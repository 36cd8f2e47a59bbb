import type { BoardRows } from '../store/rows.ts';
import { KEY_PATHS, type StoreName } from '../store/schema.ts';

/**
 * The rows that a session has read of its board, and written since. No other session writes there as long as its fence holds, so each row
 * is read once.
 */
export type KnownRows = {
  /** The rows of one transaction. */
  over(rows: BoardRows): BoardRows;
  /** After a transaction that failed: what it wrote is not there. */
  forget(): void;
};

/** The stores for which each edit asks, while few of their rows change. */
const KEPT_STORES: ReadonlySet<StoreName> = new Set([
  'blocked',
  'boards',
  'clients',
  'epochs',
  'hi',
  'receiverRates',
  'registry',
  'relays',
  'seen',
  'voided',
] as const);

/** Stores whose rows hold keys. A caller that reads or writes one may wipe it, so these rows are copied. */
const SECRET_STORES: ReadonlySet<StoreName> = new Set(['boards', 'epochs'] as const);

/** When it knows more, it begins anew. */
const MOST_ANSWERS = 2000;

export function createKnownRows(): KnownRows {
  let answers = new Map<string, Promise<unknown>>();

  return {
    over(rows) {
      // a step that goes on after its transaction has failed must not answer the next one
      const known = answers;

      function ask<T>(store: StoreName, question: string, read: () => Promise<T>): Promise<T> {
        if (!KEPT_STORES.has(store)) return read();
        let answer = known.get(question) as Promise<T> | undefined;
        if (!answer) {
          if (known.size >= MOST_ANSWERS) known.clear();
          answer = read();
          known.set(question, answer);
        }
        return SECRET_STORES.has(store) ? answer.then((row) => structuredClone(row)) : answer;
      }

      return {
        device: rows.device,
        outbox: rows.outbox,
        after: rows.after,
        count: rows.count,
        get: (store, ...key) => ask(store, rowOf(store, key), () => rows.get(store, ...key)),
        all: (store, ...beginning) =>
          beginning.length > 0
            ? rows.all(store, ...beginning)
            : ask(store, listOf(store), () => rows.all(store, ...beginning)),
        put(store, row) {
          if (KEPT_STORES.has(store)) {
            const key = KEY_PATHS[store].slice(1).map((field) => (row as Record<string, unknown>)[field]);
            const kept = SECRET_STORES.has(store) ? structuredClone(row) : row;
            known.set(rowOf(store, key), Promise.resolve(kept));
            known.delete(listOf(store));
          }
          return rows.put(store, row);
        },
        delete(store, ...key) {
          known.delete(rowOf(store, key));
          known.delete(listOf(store));
          return rows.delete(store, ...key);
        },
        deleteAll(store, ...beginning) {
          known.clear();
          return rows.deleteAll(store, ...beginning);
        },
      };
    },
    forget() {
      answers = new Map();
    },
  };
}

const rowOf = (store: StoreName, key: readonly unknown[]) => JSON.stringify([store, ...key]);
const listOf = (store: StoreName) => store;
