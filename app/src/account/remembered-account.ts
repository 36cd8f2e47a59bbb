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
  /** Null when the last account here signed out, and undefined where none was ever named. */
  read(): RememberedAccount | null | undefined;
  /** Names the account of this window. A new window begins with it as well when the person chose it here. */
  write(account: RememberedAccount, isChosen: boolean): void;
  /** Forgets an account that signed out, or was removed while another one acts here. */
  forget(account: Pick<RememberedAccount, 'pubkey'>): void;
};

const ON_DEVICE = 'quendle.last-nostr-account';
const IN_THIS_TAB = 'quendle.persona-tab';
const METHOD = 'quendle.last-nostr-method';

const METHODS: readonly SessionMethod[] = ['nip07', 'bunker', 'nsec', 'redirect', 'amber'];

/** Each window keeps the account that was chosen in it. A new one begins with the last choice of all. */
export function createAccountMemory(device: DeviceStore, tab: KeyValueStore): AccountMemory {
  const onDevice = createPlace(device, ON_DEVICE);
  const inThisTab = createPlace(tab, IN_THIS_TAB);

  function read(): RememberedAccount | null | undefined {
    const here = inThisTab.read();
    return here === undefined ? onDevice.read() : here;
  }

  return {
    read,
    write: (account, isChosen) =>
      unlessKept(() => {
        inThisTab.write(account);
        if (isChosen || onDevice.read() === undefined) onDevice.write(account);
      }),
    forget: (account) =>
      unlessKept(() => {
        const isHere = (read() ?? account).pubkey === account.pubkey;
        // another account may have been chosen in another window
        if ((onDevice.read() ?? account).pubkey === account.pubkey) onDevice.write(null);
        if (isHere) inThisTab.write(null);
      }),
  };
}

function createPlace(store: KeyValueStore, name: string) {
  return {
    read(): RememberedAccount | null | undefined {
      const pubkey = store.get(name);
      if (pubkey === '') return null;
      const method = METHODS.find((known) => known === store.get(METHOD));
      return isHexKey(pubkey) && method ? { pubkey, method } : undefined;
    },
    /** Writes the account, or an empty text for none: without a record, a saved sign-in would be taken up again. */
    write(account: RememberedAccount | null): void {
      store.set(name, account?.pubkey ?? '');
      if (account) store.set(METHOD, account.method);
      else store.remove(METHOD);
    },
  };
}

/** The person is signed in or out all the same. The next start only does not know it. */
function unlessKept(keep: () => void): void {
  try {
    keep();
  } catch (error) {
    console.warn('Who is signed in could not be kept:', error);
  }
}
