import { isHexKey } from '../../../lib/check.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import type { SessionMethod } from '../../../obrin-login/src/login-types.ts';
import type { DeviceStore } from '../records/stores.ts';

/**
 * Who was signed in last, and how; nothing secret. After a restart this person's rooms go on with the passes of this
 * device, until the signer is back.
 */
export type RememberedAccount = { readonly pubkey: string; readonly method: SessionMethod };

/** Outlives the page. */
export type AccountMemory = {
  read(): RememberedAccount | null;
  /** Null forgets whoever was here. */
  write(account: RememberedAccount | null): void;
};

const PUBKEY = 'quendle.last-nostr-account';
const METHOD = 'quendle.last-nostr-method';
/** Nothing for "as the device says", an empty text for nobody. */
const IN_THIS_TAB = 'quendle.persona-tab';

const METHODS: readonly SessionMethod[] = ['nip07', 'bunker', 'nsec', 'redirect', 'amber'];

/** Each window keeps the account that was chosen in it. A new one begins with the last choice of all. */
export function createAccountMemory(device: DeviceStore, tab: KeyValueStore): AccountMemory {
  const readFrom = (store: KeyValueStore): RememberedAccount | null => {
    const pubkey = store.get(PUBKEY);
    const method = METHODS.find((known) => known === store.get(METHOD));
    return isHexKey(pubkey) && method ? { pubkey, method } : null;
  };
  const writeTo = (store: KeyValueStore, account: RememberedAccount | null) => {
    for (const [key, text] of [
      [PUBKEY, account?.pubkey],
      [METHOD, account?.method],
    ] as const) {
      if (text) store.set(key, text);
      else store.remove(key);
    }
  };

  return {
    read: () => readFrom(tab.get(IN_THIS_TAB) === null ? device : tab),
    write(account) {
      try {
        const before = readFrom(tab);
        writeTo(tab, account);
        tab.set(IN_THIS_TAB, account?.pubkey ?? '');
        // whoever signs out in one window is not forgotten in the others
        if (account || readFrom(device)?.pubkey === before?.pubkey) writeTo(device, account);
      } catch (error) {
        // The person is signed in all the same. The next start only does not know who it was.
        console.warn('Who is signed in could not be kept:', error);
      }
    },
  };
}
