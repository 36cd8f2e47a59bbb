/**
 * Where sign-in keeps its records. Each operation may answer at once or later, so that a key-value store of the page, a
 * database and a memory can all serve.
 */
export type LoginStorage = {
  get(key: string): string | null | Promise<string | null>;
  set(key: string, text: string): void | Promise<void>;
  remove(key: string): void | Promise<void>;
  /** Only where a sign-in may never lose a race against another window. Then whatever fails here fails the sign-in. */
  readonly required?: RequiredSession;
};

export type RequiredSession = {
  read(): Promise<SessionTexts>;
  /** Writes the fields that are named, all in one step, as long as those in `found` are what they were. */
  change(fields: SessionTexts, found: SessionTexts): Promise<void>;
};

export const OBRIN_LOGIN_KEYS = {
  pubkey: 'obrin:login.pubkey',
  method: 'obrin:login.method',
  authEvent: 'obrin:login.authEvent',
  bunkerUri: 'obrin:login.bunkerUri',
  bunkerClientSk: 'obrin:login.bunkerClientSk',
  expiresAt: 'obrin:login.expiresAt',
  displayName: 'obrin:login.displayName',
  clientSk: 'obrin:login.clientSk',
  pendingRedirect: 'obrin:login.pendingRedirect',
  pendingRelayAuth: 'obrin:login.pendingRelayAuth',
} as const;

/** What a saved sign-in consists of. The other records outlive it. */
export const SESSION_FIELDS = [
  'pubkey',
  'method',
  'authEvent',
  'bunkerUri',
  'bunkerClientSk',
  'expiresAt',
  'displayName',
] as const satisfies readonly (keyof typeof OBRIN_LOGIN_KEYS)[];

export type SessionField = (typeof SESSION_FIELDS)[number];

/** A saved sign-in as it lies in storage. */
export type SessionTexts = { readonly [Field in SessionField]?: string | undefined };

/** Null also when storage cannot be read: whoever is not remembered signs in once more. */
export async function readText(storage: LoginStorage, key: string): Promise<string | null> {
  try {
    return await storage.get(key);
  } catch (error) {
    if (storage.required) throw error;
    console.warn(`[obrin-login] ${key} could not be read:`, error);
    return null;
  }
}

/** Removes the record when there is no text. A sign-in that cannot be kept is a sign-in all the same. */
export async function writeText(storage: LoginStorage, key: string, text: string | null | undefined): Promise<void> {
  try {
    await (text ? storage.set(key, text) : storage.remove(key));
  } catch (error) {
    if (storage.required) throw error;
    console.warn(`[obrin-login] ${key} could not be kept:`, error);
  }
}

export async function readSessionTexts(storage: LoginStorage): Promise<SessionTexts> {
  if (storage.required) return storage.required.read();
  const found = SESSION_FIELDS.map(async (field) => [field, await readText(storage, OBRIN_LOGIN_KEYS[field])] as const);
  return Object.fromEntries((await Promise.all(found)).filter(([, text]) => text));
}

/** Changes the fields that are named: what has no text is removed. `found` is what speaks for the change. */
export async function changeSession(storage: LoginStorage, fields: SessionTexts, found: SessionTexts): Promise<void> {
  if (storage.required) return storage.required.change(fields, found);
  for (const field of SESSION_FIELDS) {
    if (field in fields) await writeText(storage, OBRIN_LOGIN_KEYS[field], fields[field]);
  }
}
