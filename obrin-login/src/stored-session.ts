import { isHexKeyInAnyCase } from '../../lib/check.ts';
import { fromHex, randomBytes, toHex, wipe } from '../../lib/crypto/bytes.ts';
import type { NostrEvent } from '../../lib/nostr/event.ts';
import { parseJson } from '../../lib/parse-json.ts';
import { readProof } from './login-proof.ts';
import {
  changeSession,
  type LoginStorage,
  OBRIN_LOGIN_KEYS,
  readSessionTexts,
  readText,
  SESSION_FIELDS,
  type SessionTexts,
  writeText,
} from './login-storage.ts';
import type { SignerSession } from './login-types.ts';

/** What is kept of a sign-in, so that the next start can go on with it. */
export type StoredSession = {
  readonly pubkey: string;
  /** `amber` is a signer on Android that gave its proof once; the session that comes back cannot sign. */
  readonly method: StoredMethod;
  readonly authEvent: NostrEvent;
  /** Both only for a remote signer. The key is 64 hex digits. */
  readonly bunkerUri?: string | undefined;
  readonly bunkerClientSk?: string | undefined;
  /** In milliseconds. */
  readonly expiresAt?: number | undefined;
  readonly displayName?: string | undefined;
};

const STORED_METHODS = ['nip07', 'redirect', 'bunker', 'amber'] as const;
export type StoredMethod = (typeof STORED_METHODS)[number];

/** Null for whatever cannot be restored; it stays where it is, unless its time is over. */
export async function readStoredSession(storage: LoginStorage, nowMs: number): Promise<StoredSession | null> {
  const session = parseStoredSession(await readSessionTexts(storage));
  if (!session || session.expiresAt === undefined || nowMs <= session.expiresAt) return session;
  await clearSessionStorage(storage, session.pubkey);
  return null;
}

export function parseStoredSession(texts: SessionTexts): StoredSession | null {
  const { pubkey, bunkerUri, bunkerClientSk, displayName } = texts;
  const method = STORED_METHODS.find((known) => known === texts.method);
  const authEvent = readProof(parseJson(texts.authEvent ?? ''));
  const expiresAt = texts.expiresAt ? Number(texts.expiresAt) : undefined;
  if (!method || !pubkey || authEvent?.pubkey.toLowerCase() !== pubkey) return null;
  if (expiresAt !== undefined && !Number.isFinite(expiresAt)) return null;
  return { pubkey, method, authEvent, bunkerUri, bunkerClientSk, expiresAt, displayName };
}

/** A pasted key is never kept, so nothing is stored of its session. */
export async function persistSession(session: SignerSession, storage: LoginStorage): Promise<void> {
  const { pubkey, method, signer, authEvent, expiresAt, displayName } = session;
  if (method === 'nsec') return;
  const { bunkerUri, clientSecretKey } = (method === 'bunker' && signer.connection) || {};
  const texts = {
    pubkey,
    method,
    authEvent: JSON.stringify(authEvent),
    bunkerUri,
    bunkerClientSk: clientSecretKey && toHex(clientSecretKey),
    expiresAt: expiresAt?.toString(),
    displayName,
  };
  await changeSession(storage, texts, {});
}

const NO_SESSION: SessionTexts = Object.fromEntries(SESSION_FIELDS.map((field) => [field, undefined]));

/**
 * Forgets the sign-in of this account, and no other: somebody may have signed in in another window since. The key of this
 * program towards remote signers stays: they know it.
 */
export async function clearSessionStorage(storage: LoginStorage, pubkey: string): Promise<void> {
  if ((await readText(storage, OBRIN_LOGIN_KEYS.pubkey)) !== pubkey) return;
  await changeSession(storage, NO_SESSION, { pubkey });
  await writeText(storage, OBRIN_LOGIN_KEYS.pendingRelayAuth, null);
}

/** After a remote signer moved to other relays. Changes nothing when another window has signed in since. */
export async function updateStoredBunkerUri(storage: LoginStorage, before: string, next: string): Promise<void> {
  if (next === before) return;
  try {
    if ((await readText(storage, OBRIN_LOGIN_KEYS.bunkerUri)) !== before) return;
    await changeSession(storage, { bunkerUri: next }, { bunkerUri: before });
  } catch (error) {
    console.warn('[obrin-login] Where the remote signer is now could not be kept:', error);
  }
}

/** The key by which remote signers know this program, across sign-ins. The caller wipes its copy. */
export async function loadOrCreateClientKey(storage: LoginStorage): Promise<Uint8Array> {
  const kept = await readText(storage, OBRIN_LOGIN_KEYS.clientSk);
  if (isHexKeyInAnyCase(kept)) return fromHex(kept);
  const made = randomBytes(32);
  await writeText(storage, OBRIN_LOGIN_KEYS.clientSk, toHex(made));
  // another window may have made one at the same time
  const now = await readText(storage, OBRIN_LOGIN_KEYS.clientSk);
  if (!isHexKeyInAnyCase(now)) return made;
  wipe(made);
  return fromHex(now);
}

export const clearClientKey = (storage: LoginStorage): Promise<void> =>
  writeText(storage, OBRIN_LOGIN_KEYS.clientSk, null);
