import { isHexKeyInAnyCase } from '../../lib/check.ts';
import { fromHex, randomBytes, toHex } from '../../lib/crypto/bytes.ts';
import type { NostrEvent } from '../../lib/nostr/event.ts';
import { parseJson } from '../../lib/parse-json.ts';
import { readProof } from './login-proof.ts';
import {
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
  await writeTexts(storage, {
    pubkey,
    method,
    authEvent: JSON.stringify(authEvent),
    bunkerUri,
    bunkerClientSk: clientSecretKey && toHex(clientSecretKey),
    expiresAt: expiresAt?.toString(),
    displayName,
  });
}

/**
 * Forgets the sign-in of this account, and no other: somebody may have signed in in another window since. The key of this
 * program towards remote signers stays: they know it.
 */
export async function clearSessionStorage(storage: LoginStorage, pubkey: string): Promise<void> {
  if ((await readText(storage, OBRIN_LOGIN_KEYS.pubkey)) !== pubkey) return;
  await writeTexts(storage, {});
  await writeText(storage, OBRIN_LOGIN_KEYS.pendingRelayAuth, null);
}

async function writeTexts(storage: LoginStorage, texts: SessionTexts): Promise<void> {
  for (const field of SESSION_FIELDS) await writeText(storage, OBRIN_LOGIN_KEYS[field], texts[field]);
}

/** After a remote signer moved to other relays. Changes nothing when another window has signed in since. */
export async function updateStoredBunkerUri(storage: LoginStorage, before: string, next: string): Promise<void> {
  const key = OBRIN_LOGIN_KEYS.bunkerUri;
  if (next !== before && (await readText(storage, key)) === before) await writeText(storage, key, next);
}

/** The key by which remote signers know this program, across sign-ins. The caller wipes its copy. */
export async function loadOrCreateClientKey(storage: LoginStorage): Promise<Uint8Array> {
  const kept = await readText(storage, OBRIN_LOGIN_KEYS.clientSk);
  if (isHexKeyInAnyCase(kept)) return fromHex(kept);
  const made = randomBytes(32);
  await writeText(storage, OBRIN_LOGIN_KEYS.clientSk, toHex(made));
  return made;
}

export const clearClientKey = (storage: LoginStorage): Promise<void> =>
  writeText(storage, OBRIN_LOGIN_KEYS.clientSk, null);
