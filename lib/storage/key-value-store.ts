import { fromBase64url, fromUtf8, toBase64url, utf8 } from '../crypto/bytes.ts';
import { FORGETTING } from './forget-records.ts';
import { type Seal, SealedRecordError } from './seal.ts';

/** Texts that are kept on this device under names that begin with `quendle.`. Pages use browser storage only through this. */
export type KeyValueStore = {
  /** Returns the text or null. Throws when storage cannot be read, and `SealedRecordError` when the record cannot be opened. */
  get(key: string): string | null;
  /** Throws when storage is full or switched off. */
  set(key: string, text: string): void;
  remove(key: string): void;
  /** All names, in no particular order. */
  keys(): readonly string[];
};

/**
 * Settings that say nothing about the person and must be readable even when the store's key is lost. Every other record of the
 * program is sealed, so a new record with a secret in it is sealed without further work.
 */
const PLAIN = ['quendle.textSize', FORGETTING];

/** The sign-in library has its own names for its records and seals them itself. */
const isSealed = (key: string) => key.startsWith('quendle.') && !PLAIN.includes(key);

/** The beginning of every sealed text. No plain record of the program begins like this. */
const MARK = 'sealed.v1.';

/**
 * `storage` is called with each use, because reading the window's property already fails where storage is switched off. Without
 * a seal only the plain settings can be kept. `changed` is called with each change, and with the text that storage has then.
 */
export function createKeyValueStore(
  storage: () => Storage,
  seal: Seal | null = null,
  changed: (key: string, text: string | null) => void = () => {},
): KeyValueStore {
  /** The text of each record when it was last opened or written. It is valid as long as the same sealed text lies in storage. */
  const opened = new Map<string, { readonly sealed: string; readonly text: string }>();

  function open(key: string, sealed: string): string {
    const known = opened.get(key);
    if (known?.sealed === sealed) return known.text;
    const text = openText(seal, key, sealed.slice(MARK.length));
    opened.set(key, { sealed, text });
    return text;
  }

  function write(key: string, text: string): void {
    storage().setItem(key, text);
    changed(key, text);
  }

  function writeSealed(key: string, text: string): void {
    if (!seal) throw new SealedRecordError();
    const sealed = MARK + toBase64url(seal.seal(key, utf8(text)));
    write(key, sealed);
    opened.set(key, { sealed, text });
  }

  return {
    get(key) {
      const kept = storage().getItem(key);
      if (kept === null || !isSealed(key)) return kept;
      if (kept.startsWith(MARK)) return open(key, kept);
      try {
        writeSealed(key, kept);
      } catch {
        // The record can be read all the same. The next reading tries again.
      }
      return kept;
    },
    set: (key, text) => (isSealed(key) ? writeSealed : write)(key, text),
    remove(key) {
      opened.delete(key);
      storage().removeItem(key);
      changed(key, null);
    },
    keys: () => Object.keys(storage()),
  };
}

function openText(seal: Seal | null, key: string, text: string): string {
  let box: Uint8Array;
  try {
    box = fromBase64url(text);
  } catch {
    throw new SealedRecordError();
  }
  if (!seal) throw new SealedRecordError();
  return fromUtf8(seal.open(key, box));
}

/** Whether the text that storage has under this name is sealed. */
export const liesSealed = (key: string, text: string | null): boolean =>
  isSealed(key) && text?.startsWith(MARK) === true;

/** The names of the sealed records in a storage. */
export const sealedKeys = (storage: Storage): readonly string[] =>
  Object.keys(storage).filter((key) => liesSealed(key, storage.getItem(key)));
