import { createKeyValueStore, type KeyValueStore, sealedKeys } from './key-value-store.ts';
import { createSeal, type Seal } from './seal.ts';
import { openStoreKey, StoreKeyLostError } from './store-key.ts';

export type PageStores = {
  /** Shared by all windows of the program. */
  readonly device: KeyValueStore;
  /** This window's own, until it closes. */
  readonly tab: KeyValueStore;
  /** Null when all is well. Otherwise only plain settings can be read and kept: do not open any rooms. */
  readonly problem: StorageProblem | null;
};

export type StorageProblem = {
  /** To be shown. */
  readonly text: string;
  /** Removes what nobody can open any more. Load the page again afterwards. Null when the records may still be saved. */
  readonly startAfresh: (() => void) | null;
};

const UNREACHABLE =
  'Quendle cannot reach what it keeps on this device. Check that the disk has space left and that storage is not ' +
  'switched off, then start Quendle again.';
const LOST =
  'Quendle can no longer open what it kept on this device, because the key to it is gone. You can start afresh here. ' +
  'Your rooms stay as they are for everybody else, and their links let you in again.';

/** Always settles: a page without its records still opens and says why. */
export async function openPageStores(): Promise<PageStores> {
  const storages = [() => localStorage, () => sessionStorage];
  const stores = (seal: Seal | null) => ({
    device: createKeyValueStore(() => localStorage, seal),
    tab: createKeyValueStore(() => sessionStorage, seal),
  });
  try {
    const key = await openStoreKey(() => storages.some((storage) => sealedKeys(storage()).length > 0));
    return { ...stores(createSeal(key)), problem: null };
  } catch (error) {
    console.error('The records of this device are closed:', error);
    const lost = error instanceof StoreKeyLostError;
    return { ...stores(null), problem: { text: lost ? LOST : UNREACHABLE, startAfresh: lost ? startAfresh : null } };
  }

  function startAfresh(): void {
    for (const storage of storages) for (const key of sealedKeys(storage())) storage().removeItem(key);
  }
}
