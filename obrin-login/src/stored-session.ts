import { type NostrEvent, readEvent } from '../../lib/nostr/event.ts';
import type { KeyValueStore } from '../../lib/storage/key-value-store.ts';
import type { SignerSession } from './login-types.ts';

/** What is kept of a sign-in, so that the next start can go on with it. None of it is secret. */
export const OBRIN_LOGIN_KEYS = {
  pubkey: 'obrin:login.pubkey',
  method: 'obrin:login.method',
  authEvent: 'obrin:login.authEvent',
} as const;

export type StoredSession = { readonly pubkey: string; readonly method: 'nip07'; readonly authEvent: NostrEvent };

/** Null for whatever cannot be restored. It stays where it is. */
export function readStoredSession(storage: KeyValueStore): StoredSession | null {
  const pubkey = storage.get(OBRIN_LOGIN_KEYS.pubkey);
  const method = storage.get(OBRIN_LOGIN_KEYS.method);
  const authEvent = readProof(storage.get(OBRIN_LOGIN_KEYS.authEvent));
  return authEvent && authEvent.pubkey === pubkey && method === 'nip07' ? { pubkey, method, authEvent } : null;
}

/** A pasted key is never kept, so nothing is stored of its session. */
export function persistSession({ pubkey, method, authEvent }: SignerSession, storage: KeyValueStore): void {
  if (method === 'nsec') return;
  storage.set(OBRIN_LOGIN_KEYS.pubkey, pubkey);
  storage.set(OBRIN_LOGIN_KEYS.method, method);
  storage.set(OBRIN_LOGIN_KEYS.authEvent, JSON.stringify(authEvent));
}

export function clearSessionStorage(storage: KeyValueStore): void {
  for (const key of Object.values(OBRIN_LOGIN_KEYS)) storage.remove(key);
}

function readProof(text: string | null): NostrEvent | null {
  if (text === null) return null;
  try {
    return readEvent(JSON.parse(text));
  } catch {
    return null;
  }
}
