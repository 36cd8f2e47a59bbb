import { isHexKey } from '../../check.ts';
import type { Lock } from '../../flow/lock.ts';
import { PERSONA_DATABASE, type PersonaDatabase, personaDatabase, STORES } from './persona-database.ts';
import { createPersonaHandle, type PersonaHandle, type StoredPersona } from './persona-handle.ts';
import { readMarker } from './persona-marker.ts';
import { rowNameOf } from './sealing.ts';
import { PersonaStorageError } from './types.ts';

/**
 * Keeps, for each account that uses private groups in this browser, one sealed record with its sealed objects, a marker that
 * outlives them, and two keys that no script can read: the outer one opens the record, the inner one the objects.
 */
export interface PersonaStore {
  /** Runs the work while no window of the program does anything else with this persona. The work may not enter the persona again. */
  withPersona<T>(persona: string, work: (handle: PersonaHandle) => Promise<T>): Promise<T>;
  /** Whether anything would be lost with this browser's data. */
  hasRetainedState(): Promise<boolean>;
}

const NAMES = 'names';

export function createPersonaStore(lock: Lock, name = PERSONA_DATABASE): PersonaStore {
  /** The record of each persona that was read or written last, by its row. */
  const latest = new Map<string, StoredPersona>();
  const open = personaDatabase(name);

  async function namesKey(database: PersonaDatabase): Promise<CryptoKey> {
    const turn = database.transaction(STORES);
    const kept = await turn.objectStore('keys').get(NAMES);
    if (kept) return kept as CryptoKey;
    const counts = await Promise.all(STORES.map((store) => turn.objectStore(store).count()));
    if (counts.some((count) => count > 0)) throw new PersonaStorageError('seal-lost');
    const made = await crypto.subtle.generateKey({ name: 'HMAC', hash: 'SHA-256', length: 256 }, false, ['sign']);
    const writing = database.transaction('keys', 'readwrite', { durability: 'strict' });
    await Promise.all([writing.store.add(made, NAMES), writing.done]);
    return made;
  }

  return {
    async withPersona(persona, work) {
      if (!isHexKey(persona)) throw new PersonaStorageError('invalid');
      const database = await open();
      const row = await rowNameOf(persona, await lock(`${name}:names`, () => namesKey(database)));
      return lock(`${name}:persona:${row}`, async () => {
        const { handle, close } = createPersonaHandle({ database, persona, row, latest });
        try {
          return await work(handle);
        } finally {
          await close();
        }
      });
    },

    async hasRetainedState() {
      const turn = (await open()).transaction(STORES);
      const [personas, keys, markers] = await Promise.all([
        turn.objectStore('personas').count(),
        turn.objectStore('keys').count(),
        turn.objectStore('markers').getAll(),
      ]);
      return personas > 0 || keys > 1 || markers.some((marker) => readMarker(marker)?.state !== 'superseded');
    },
  };
}
