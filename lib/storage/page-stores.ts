import { systemClock } from '../flow/clock.ts';
import { createCopyDatabase } from './copy-database.ts';
import { createKeyValueStore, type KeyValueStore, liesSealed, sealedKeys } from './key-value-store.ts';
import { DatabaseTooNewError, TOO_NEW } from './open-database.ts';
import { createSeal, type Seal } from './seal.ts';
import { createSecondCopy } from './second-copy.ts';
import { openStoreKey, StoreKeyLostError } from './store-key.ts';

export type PageStores = {
  /** Shared by all windows of the program. */
  readonly device: KeyValueStore;
  /** Belongs to this window until it closes. */
  readonly tab: KeyValueStore;
  /** Null when storage works. Otherwise only plain settings can be read and kept: do not open any rooms. */
  readonly problem: StorageProblem | null;
  /** The listener is called with true when changes no longer reach the disk, and with false when they do again. */
  followSpace(listener: (isFull: boolean) => void): void;
  /** Whether present contents of such records are missing on a full disk. */
  wouldLose(isMeant: (key: string) => boolean): boolean;
};

export type StorageProblem = {
  /** The sentence that the person sees. */
  readonly text: string;
  /**
   * Removes the records that can no longer be opened. Load the page again afterwards. Rejects when the disk does not accept it.
   * Null when the records may still be recovered.
   */
  readonly startAfresh: (() => Promise<void>) | null;
};

export type PageStoresNeeds = {
  /** Records that the program gets again when they are lost, and so need no second copy. */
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

/** The sign-in library has its own form for its records. */
const LOGIN = 'obrin:login.';

/** Never rejects: a page without its records still opens and says why. */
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
    // when the records are lost as well, a lost key would look like a new device
    const hasSealedRecords = () => back.then(() => storages.some((storage) => sealedKeys(storage()).length > 0));
    const [key] = await Promise.all([openStoreKey(hasSealedRecords), back]);
    return { ...stores(createSeal(key)), problem: null };
  } catch (error) {
    console.error('The records of this device are closed:', error);
    const lost = error instanceof StoreKeyLostError;
    const text = lost ? LOST : error instanceof DatabaseTooNewError ? TOO_NEW : UNREACHABLE;
    return { ...stores(null), problem: { text, startAfresh: lost ? startAfresh : null } };
  }

  async function startAfresh(): Promise<void> {
    await copy.removeAll(sealedKeys(localStorage));
    for (const key of sealedKeys(sessionStorage)) sessionStorage.removeItem(key);
  }
}
