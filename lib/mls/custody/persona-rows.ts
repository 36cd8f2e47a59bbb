import type { IDBPObjectStore } from 'idb';
import {
  type KeptPersona,
  type PersonaDatabase,
  type PersonaKeys,
  type PersonaSchema,
  STORES,
} from './persona-database.ts';
import { type PersonaMarker, readMarker } from './persona-marker.ts';
import { PersonaStorageError } from './types.ts';

/** What lies on the disk of one persona. */
export type Before = {
  /** The revision of the record. */
  readonly revision: string | null;
  readonly marker: PersonaMarker | undefined;
  readonly keys: PersonaKeys | undefined;
};

/** What is not named stays; null goes. */
export type After = {
  readonly kept?: KeptRecord | null;
  readonly marker?: PersonaMarker;
  readonly keys?: PersonaKeys | null;
};

/** A record, and all objects that it names. */
type KeptRecord = { readonly persona: KeptPersona; readonly objects: SealedByName };

/** Sealed objects, by the names that the record has for them. */
export type SealedByName = ReadonlyMap<string, Uint8Array>;

type Mode = 'readonly' | 'readwrite';
type Store<Name extends (typeof STORES)[number]> = IDBPObjectStore<PersonaSchema, typeof STORES, Name, Mode>;

/** One persona's rows in the database. */
export interface PersonaRows {
  load(): Promise<Before>;
  /** Decides within the transaction that writes. When it throws, all stays as it was. */
  change<T>(decide: (before: Before) => { readonly after: After; readonly gives: T }): Promise<T>;
  /** Reads the record, without the objects that the caller knows already. The caller checks that each object fits its name. */
  record(known: SealedByName): Promise<{ readonly sealed: Uint8Array; readonly objects: SealedByName }>;
}

export function personaRows(database: PersonaDatabase, row: string): PersonaRows {
  const ownObjects = IDBKeyRange.bound([row], [row, []]);

  async function inTurn<T>(
    mode: Mode,
    decide: (before: Before) => { readonly after: After; readonly gives: T },
  ): Promise<T> {
    const turn = database.transaction(STORES, mode, { durability: 'strict' });
    const [keys, personas, markers] = [
      turn.objectStore('keys'),
      turn.objectStore('personas'),
      turn.objectStore('markers'),
    ];
    const [ownKeys, revision, marker] = await Promise.all([keys.get(row), revisionOf(row, personas), markers.get(row)]);
    try {
      const before = {
        keys: ownKeys as PersonaKeys | undefined,
        revision,
        marker: marker === undefined ? undefined : checkedMarker(marker),
      };
      const { after, gives } = decide(before);
      await Promise.all([
        after.keys !== undefined && (after.keys ? keys.put?.(after.keys, row) : keys.delete?.(row)),
        after.kept !== undefined && keep(after.kept, personas, turn.objectStore('objects')),
        after.marker && markers.put?.(after.marker, row),
        turn.done,
      ]);
      return gives;
    } catch (error) {
      turn.done.catch(() => {}); // the transaction ends with this very error
      if (mode === 'readwrite') abort(turn);
      throw error;
    }
  }

  /** What lies there already is not written again: a name stands for the same bytes for ever. */
  async function keep(kept: KeptRecord | null, personas: Store<'personas'>, store: Store<'objects'>): Promise<void> {
    const named = kept?.objects ?? new Map<string, Uint8Array>();
    const there = new Set((await store.getAllKeys(ownObjects)).map(([, name]) => name));
    await Promise.all([
      kept ? personas.put?.(kept.persona, row) : personas.delete?.(row),
      ...[...named].map(([name, sealed]) => !there.has(name) && store.put?.(sealed, [row, name])),
      ...[...there].map((name) => !named.has(name) && store.delete?.([row, name])),
    ]);
  }

  return {
    load: () => inTurn('readonly', (before) => ({ after: {}, gives: before })),
    change: (decide) => inTurn('readwrite', decide),

    async record(known) {
      const turn = database.transaction(['personas', 'objects']);
      const store = turn.objectStore('objects');
      const [kept, names] = await Promise.all([turn.objectStore('personas').get(row), store.getAllKeys(ownObjects)]);
      const objects = await Promise.all(
        names.map(async ([, name]) => [name, known.get(name) ?? bytesIn(await store.get([row, name]))] as const),
      );
      return { sealed: kept?.sealed ?? new Uint8Array(), objects: new Map(objects) };
    },
  };
}

/** Nothing for what is no bytes. */
const bytesIn = (value: unknown): Uint8Array =>
  ArrayBuffer.isView(value) ? new Uint8Array(value.buffer, value.byteOffset, value.byteLength) : new Uint8Array();

/** Without reading the record itself. */
async function revisionOf(row: string, personas: Store<'personas'>): Promise<string | null> {
  for (let at = await personas.index('revision').openKeyCursor(); at; at = await at.continue()) {
    if (at.primaryKey === row) return at.key;
  }
  return null;
}

function checkedMarker(value: unknown): PersonaMarker {
  const marker = readMarker(value);
  if (!marker) throw new PersonaStorageError('invalid');
  return marker;
}

function abort(turn: { abort(): void }): void {
  try {
    turn.abort();
  } catch {
    // the transaction has already ended
  }
}
