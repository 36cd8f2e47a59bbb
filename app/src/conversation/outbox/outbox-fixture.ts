import type { Lock } from '../../../../lib/flow/lock.ts';
import type { KeyValueStore } from '../../../../lib/storage/key-value-store.ts';
import { createDeviceStore, createSharedStore } from '../../records/stores.ts';

/** For tests: the storage that all windows of the program share, and their locks. */
export function createStorage() {
  const kept = new Map<string, string>();
  const storage: KeyValueStore = {
    get: (key) => kept.get(key) ?? null,
    set: (key, text) => void kept.set(key, text),
    remove: (key) => void kept.delete(key),
    keys: () => [...kept.keys()],
  };
  let turn: Promise<unknown> = Promise.resolve();
  const lock: Lock = (_, work) => {
    const done = turn.then(work);
    turn = done.catch(() => {});
    return done;
  };
  return { kept, storage, store: createSharedStore(storage), settings: createDeviceStore(storage), lock };
}
