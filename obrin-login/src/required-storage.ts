import { type Clock, nowSeconds } from '../../lib/flow/clock.ts';
import { tagValue } from '../../lib/nostr/event.ts';
import { APPROVAL_SECONDS } from './approval-answer.ts';
import { inspectStoredLogin, isSecretKey } from './inspect-stored-login.ts';
import type { LoginOptions } from './login.ts';
import { LONGEST_ABSENCE_MS } from './login-callback.ts';
import { DEFAULT_LOGIN_METHODS, readLoginMethod, readLoginMethods } from './login-methods.ts';
import { type LoginStorage, OBRIN_LOGIN_KEYS, SESSION_FIELDS, type SessionTexts } from './login-storage.ts';
import { parsePendingRedirect, parsePendingRelayAuth } from './pending-logins.ts';
import { parseStoredSession } from './stored-session.ts';

type Texts = Readonly<Record<string, string | null>>;
type Answer<T> = T | Promise<T>;

/** A storage that several windows can write at once without losing anything. Null stands for what is not there. */
export type AtomicStorage = {
  getItem(key: string): Answer<string | null>;
  getItems(keys: readonly string[]): Answer<Texts>;
  /** Tells whether it was done: only while the sign-in is as expected. */
  setItems(changes: Texts, expected: Texts): Answer<boolean>;
  compareAndSetItem(key: string, expected: string | null, next: string | null): Answer<boolean>;
};

/** A record that only one window may make. */
type Claimed = {
  isValid(text: string): boolean;
  readonly invalid: string;
  /** Whether another window may still need it. */
  isLive(text: string): boolean;
  readonly conflict: string;
};

const PENDING_CONFLICT = 'required-storage-pending-conflict';
const SESSION_KEYS = SESSION_FIELDS.map((field) => OBRIN_LOGIN_KEYS[field]);

/** For sign-ins that must be kept whole or fail. Whoever loses a race hears of it, and has overwritten nothing. */
export function requiredLoginStorage(source: AtomicStorage, clock: Clock): LoginStorage {
  for (const operation of ['getItems', 'setItems', 'compareAndSetItem'] as const) {
    if (typeof source[operation] !== 'function') throw new Error('required-storage-atomic-session-unavailable');
  }
  /** As this window read or wrote it. Nothing else may be removed by it. */
  const receipts = new Map<string, string>();

  const claimed = new Map<string, Claimed>([
    [
      OBRIN_LOGIN_KEYS.clientSk,
      {
        isValid: isSecretKey,
        invalid: 'required-storage-invalid-client-key',
        isLive: () => true,
        conflict: 'required-storage-client-key-conflict',
      },
    ],
    [
      OBRIN_LOGIN_KEYS.pendingRedirect,
      {
        isValid: (text) => parsePendingRedirect(text) !== null,
        invalid: 'required-storage-invalid-pending-redirect',
        // somebody may have closed their signer's page and begun again
        isLive: (text) => clock.nowMs() - (parsePendingRedirect(text)?.createdAt ?? 0) <= LONGEST_ABSENCE_MS,
        conflict: PENDING_CONFLICT,
      },
    ],
    [
      OBRIN_LOGIN_KEYS.pendingRelayAuth,
      {
        isValid: (text) => isSecretKey(parsePendingRelayAuth(text)?.sessionSkHex),
        invalid: 'required-storage-invalid-pending-relay',
        isLive: (text) => nowSeconds(clock) <= (parsePendingRelayAuth(text)?.issuedAt ?? 0) + APPROVAL_SECONDS,
        conflict: PENDING_CONFLICT,
      },
    ],
  ]);

  async function get(key: string): Promise<string | null> {
    const text = await source.getItem(key);
    if (text !== null && typeof text !== 'string') throw new Error('required-storage-invalid-read');
    const rules = claimed.get(key);
    if (text === null || !rules) return text;
    if (!rules.isValid(text)) throw new Error(rules.invalid);
    receipts.set(key, text);
    return text;
  }

  async function swap(key: string, expected: string | null, next: string | null): Promise<boolean> {
    const isDone = await source.compareAndSetItem(key, expected, next);
    if (typeof isDone !== 'boolean') throw new Error('required-storage-invalid-cas-receipt');
    return isDone;
  }

  const rulesOf = (key: string): Claimed => {
    const rules = claimed.get(key);
    if (!rules) throw new Error(`A sign-in is only written whole, not ${key} alone.`);
    return rules;
  };

  async function remove(key: string): Promise<void> {
    const { conflict } = rulesOf(key);
    const text = receipts.get(key) ?? (await get(key));
    receipts.delete(key);
    if (text !== null && !(await swap(key, text, null)) && (await source.getItem(key)) !== null)
      throw new Error(conflict);
  }

  async function snapshot(): Promise<Texts> {
    const texts = await source.getItems(SESSION_KEYS);
    const isWhole =
      Object.keys(texts ?? {}).length === SESSION_KEYS.length &&
      SESSION_KEYS.every((key) => texts[key] === null || typeof texts[key] === 'string');
    if (!isWhole) throw new Error('required-storage-invalid-snapshot');
    return Object.freeze({ ...texts });
  }

  return {
    get,
    async set(key, text) {
      const { isValid, invalid, isLive, conflict } = rulesOf(key);
      if (!isValid(text)) throw new Error(invalid);
      const before = await get(key);
      const isFree = before === null || !isLive(before);
      if (isFree && (await swap(key, before, text))) receipts.set(key, text);
      // of two windows that make the client's key at once, both go on with the first one
      else if (key !== OBRIN_LOGIN_KEYS.clientSk) throw new Error(conflict);
    },
    remove,
    required: {
      async read() {
        const texts = textsOf(await snapshot());
        checkSession(texts);
        return texts;
      },
      async change(fields, found) {
        const before = await snapshot();
        const now = textsOf(before);
        const isAsFound = SESSION_FIELDS.every((field) => !(field in found) || found[field] === now[field]);
        const next = { ...now, ...fields };
        checkSession(next);
        const changes = Object.entries(fields).map(([field, text]) => [
          OBRIN_LOGIN_KEYS[field as keyof SessionTexts],
          text ?? null,
        ]);
        const isDone = isAsFound && (await source.setItems(Object.fromEntries(changes), before));
        if (typeof isDone !== 'boolean') throw new Error('required-storage-invalid-batch-receipt');
        if (!isDone) throw new Error('required-storage-session-conflict');
        // whoever signs out also gives up the sign-in for which they have left the page
        if (isEmpty(next)) await remove(OBRIN_LOGIN_KEYS.pendingRedirect);
      },
    },
  };
}

const textsOf = (texts: Texts): SessionTexts =>
  Object.fromEntries(SESSION_FIELDS.map((field) => [field, texts[OBRIN_LOGIN_KEYS[field]] ?? undefined]));

const isEmpty = (texts: SessionTexts) => Object.values(texts).every((text) => text === undefined);

/** None at all, or one that this program would have written. How old it is plays no part. */
function checkSession(texts: SessionTexts): void {
  if (isEmpty(texts)) return;
  const proof = parseStoredSession(texts)?.authEvent;
  const entries = SESSION_FIELDS.filter((field) => texts[field] !== undefined).map(
    (field) => [OBRIN_LOGIN_KEYS[field], texts[field]] as const,
  );
  try {
    const [origin = '', appName = 'any'] = proof ? [tagValue(proof, 'origin'), tagValue(proof, 'app')] : [];
    inspectStoredLogin(entries, { kind: 'browser', origin, appName });
  } catch (error) {
    throw new Error('required-storage-invalid-session', { cause: error });
  }
}

/** A pasted key is never kept, so it is no way to sign in there. */
export function withoutUnkept(options: LoginOptions): LoginOptions {
  if (readLoginMethod(options.preferredMethod ?? '') === 'nsec')
    throw new Error('required-storage-nsec-is-memory-only');
  if (options.persist === false) throw new Error('required-storage-session-persistence-required');
  const methods = readLoginMethods(options.methods ?? DEFAULT_LOGIN_METHODS).filter((method) => method !== 'nsec');
  return { ...options, methods };
}
