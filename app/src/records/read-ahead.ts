import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { unlessSealed } from './records.ts';
import { partsOf } from './stores.ts';
import { SAVED_ROOM } from './table.ts';

/** Opens the records of all rooms before the list asks for them: the storage remembers what was in each. */
export function readRoomsAhead(storage: KeyValueStore): void {
  for (const key of storage.keys()) {
    // the code that needs a record that cannot be opened says so
    if (partsOf(key).name.startsWith(SAVED_ROOM)) unlessSealed(() => storage.get(key), null);
  }
}
