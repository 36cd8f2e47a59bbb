import type { Lock } from '../../../../lib/flow/lock.ts';
import { createTurns } from '../../../../lib/flow/turns.ts';
import type { KeyValueStore } from '../../../../lib/storage/key-value-store.ts';
import { createUploadHolds } from '../../files/group-storage/upload-holds.ts';
import { createWaitingFiles, type WaitingFilesNeeds } from '../../files/group-storage/waiting-files.ts';
import { createDeviceStore, createSharedStore, type PersonStore } from '../../records/stores.ts';

/** For tests: the storage that all windows of the program share, and their locks. */
export function createStorage() {
  const kept = new Map<string, string>();
  const storage: KeyValueStore = {
    get: (key) => kept.get(key) ?? null,
    set: (key, text) => void kept.set(key, text),
    remove: (key) => void kept.delete(key),
    keys: () => [...kept.keys()],
  };
  const inTurn = createTurns();
  const lock: Lock = (_, work) => inTurn(work);
  return { kept, storage, store: createSharedStore(storage), settings: createDeviceStore(storage), lock };
}

/** For tests: the files of a room that wait for the group's computers. Without any, as in most rooms, none ever does. */
export const waitingFiles = (
  roomId: string,
  records: PersonStore,
  { holds = createUploadHolds(), storage = null }: Partial<Pick<WaitingFilesNeeds, 'holds' | 'storage'>> = {},
) => createWaitingFiles({ roomId, device: 'd'.repeat(64), records, holds, storage });
