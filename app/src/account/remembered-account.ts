import { isHexKey } from '../../../lib/nostr/event.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import type { SignerMethod } from '../../../obrin-login/src/signer.ts';
import type { Account } from './account-context.ts';

/**
 * Who was signed in last, and how; nothing secret. After a restart this person's rooms go on with the passes of this
 * device, until the signer is back.
 */
export type RememberedAccount = { readonly pubkey: string; readonly method: SignerMethod };

const PUBKEY = 'quendle.last-nostr-account';
const METHOD = 'quendle.last-nostr-method';

export function rememberedAccount(store: KeyValueStore): RememberedAccount | null {
  const pubkey = store.get(PUBKEY);
  const method = store.get(METHOD);
  return isHexKey(pubkey) && (method === 'nip07' || method === 'nsec') ? { pubkey, method } : null;
}

export function rememberAccount(store: KeyValueStore, { pubkey, method }: Account): void {
  try {
    store.set(PUBKEY, pubkey);
    store.set(METHOD, method);
  } catch (error) {
    // The person is signed in all the same. The next start only does not know who it was.
    console.warn('Who is signed in could not be kept:', error);
  }
}

export function forgetRememberedAccount(store: KeyValueStore): void {
  store.remove(PUBKEY);
  store.remove(METHOD);
}
