import { sanitiseDisplayName } from '../../../lib/room/names.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { inspectStoredLogin } from '../../../obrin-login/src/inspect-stored-login.ts';
import {
  type LoginStorage,
  OBRIN_LOGIN_KEYS,
  readSessionTexts,
  SESSION_FIELDS,
} from '../../../obrin-login/src/login-storage.ts';

/** Shown to signers, and part of every login proof. */
export const APP_NAME = 'Quendle';

/** A persona as the person sees it. */
export type Persona = {
  readonly pubkey: string;
  /** Empty when the person gave it no name. */
  readonly label: string;
  readonly method: 'nip07' | 'bunker';
};

/** What brings a persona's signer back: the records of its sign-in, in the clear. They only lie in sealed storage. */
export type PersonaConnection = Persona & { readonly session: Readonly<Record<string, string>> };

/**
 * Takes a sign-in out of the storage that it was written to. Gives null when there is none of this account that can be kept;
 * throws when there is one that this program would not have written.
 */
export async function capturePersonaConnection(
  storage: LoginStorage,
  pubkey: string,
  label: string,
  origin: string,
): Promise<PersonaConnection | null> {
  const texts = await readSessionTexts(storage);
  const { method } = texts;
  if (texts.pubkey !== pubkey || (method !== 'nip07' && method !== 'bunker')) return null;
  const session: Record<string, string> = {};
  for (const field of SESSION_FIELDS) {
    const text = texts[field];
    if (text) session[OBRIN_LOGIN_KEYS[field]] = text;
  }
  inspectStoredLogin(Object.entries(session), { kind: 'browser', origin, appName: APP_NAME, account: pubkey });
  return { pubkey, method, label: sanitiseDisplayName(label || texts.displayName) ?? '', session };
}

/** A restore runs against a copy: what it clears on a failure stays in the list. */
export const sessionStorageOf = ({ session }: PersonaConnection): KeyValueStore =>
  createMemoryStore(Object.entries(session));

export async function removeLoginKeys(storage: LoginStorage): Promise<void> {
  for (const key of Object.values(OBRIN_LOGIN_KEYS)) await storage.remove(key);
}

export const isSameSession = (one: PersonaConnection, other: PersonaConnection): boolean =>
  SESSION_FIELDS.every((field) => one.session[OBRIN_LOGIN_KEYS[field]] === other.session[OBRIN_LOGIN_KEYS[field]]);
