import { systemClock } from '../flow/clock.ts';
import { createCopyDatabase } from './copy-database.ts';
import { createKeyValueStore, type KeyValueStore, liesSealed, sealedKeys } from './key-value-store.ts';
import { createSeal, type Seal } from './seal.ts';
import { createSecondCopy } from './second-copy.ts';
import { openStoreKey, StoreKeyLostError } from './store-key.ts';

export type PageStores = {
  /** Shared by all windows of the program. */
  readonly device: KeyValueStore;
  /** This window's own, until it closes. */
  readonly tab: KeyValueStore;
  /** Null when all is well. Otherwise only plain settings can be read and kept: do not open any rooms. */
  readonly problem: StorageProblem | null;
  /** The listener hears when nothing reaches the disk any more, and when it does again. */
  followSpace(listener: (isFull: boolean) => void): void;
  /** Whether a full disk has not taken what stands in such records now. */
  wouldLose(isMeant: (key: string) => boolean): boolean;
};

export type StorageProblem = {
  /** To be shown. */
  readonly text: string;
  /**
   * Removes what nobody can open any more. Load the page again afterwards. Rejects when the disk does not take it. Null when the
   * records may still be saved.
   */
  readonly startAfresh: (() => Promise<void>) | null;
};

export type PageStoresNeeds = {
  /** Records that are told anew when they are lost, and so need no second copy. */
  readonly mayGo: (key: string) => boolean;
  /** Whether no other window is open, and the engine has just read the storage from the disk. */
  readonly isFirst: () => Promise<boolean>;
};

const UNREACHABLE =
  'Quendle cannot reach what it keeps on this device. Check that the disk has space left and that storage is not ' +
  'switched off, then start Quendle again.';
const LOST =
  'Quendle can no longer open what it kept on this device, because the key to it is gone. You can start afresh here. ' +
  'Your rooms stay as they are for everybody else, and their links let you in again.';

/** Sign-in keeps its records in a form of its own. */
const LOGIN = 'obrin:login.';

/** Always settles: a page without its records still opens and says why. */
export async function openPageStores({ mayGo, isFirst }: PageStoresNeeds): Promise<PageStores> {
  const storages = [() => localStorage, () => sessionStorage];
  const copy = createSecondCopy({
    mayGo,
    isFirst,
    clock: systemClock,
    storage: () => localStorage,
    database: createCopyDatabase(),
    isCopied: (name, text) => !mayGo(name) && (text === null || name.startsWith(LOGIN) || liesSealed(name, text)),
  });
  const stores = (seal: Seal | null) => ({
    device: createKeyValueStore(() => localStorage, seal, copy.changed),
    tab: createKeyValueStore(() => sessionStorage, seal),
    followSpace: copy.follow,
    wouldLose: copy.wouldLose,
  });
  try {
    const back = copy.bringBack();
    // a lost key passes for a new device while the records are lost as well
    const hasSealedRecords = () => back.then(() => storages.some((storage) => sealedKeys(storage()).length > 0));
    const [key] = await Promise.all([openStoreKey(hasSealedRecords), back]);
    return { ...stores(createSeal(key)), problem: null };
  } catch (error) {
    console.error('The records of this device are closed:', error);
    const lost = error instanceof StoreKeyLostError;
    return { ...stores(null), problem: { text: lost ? LOST : UNREACHABLE, startAfresh: lost ? startAfresh : null } };
  }

  async function startAfresh(): Promise<void> {
    await copy.removeAll(sealedKeys(localStorage));
    for (const key of sealedKeys(sessionStorage)) sessionStorage.removeItem(key);
  }
}
