import { fromBase64url, fromUtf8, toBase64url, utf8 } from '../crypto/bytes.ts';
import { FORGETTING } from './forget-records.ts';
import { type Seal, SealedRecordError } from './seal.ts';

/** Texts kept on this device under names that begin with `quendle.`. Pages reach browser storage only through this. */
export type KeyValueStore = {
  /** The kept text, or null. Throws when storage cannot be read, and `SealedRecordError` when the record cannot. */
  get(key: string): string | null;
  /** Throws when storage is full or refused. */
  set(key: string, text: string): void;
  remove(key: string): void;
  /** All names, in no order. */
  keys(): readonly string[];
};

/**
 * Settings that tell nothing about anybody and must be readable even when the store's key is gone. Every other record of
 * the program is sealed, so that a new one with a secret in it cannot be forgotten here.
 */
const PLAIN = ['quendle.textSize', FORGETTING];

/** Sign-in keeps its records under names of its own and seals them itself. */
const isSealed = (key: string) => key.startsWith('quendle.') && !PLAIN.includes(key);

/** Begins every sealed text. No record of the program begins like this in the clear. */
const MARK = 'sealed.v1.';

/**
 * `storage` is asked for with each use: reading the window's property already fails where storage is switched off.
 * Without a seal only the plain settings can be kept. `changed` hears of each change, with the text as it lies there now.
 */
export function createKeyValueStore(
  storage: () => Storage,
  seal: Seal | null = null,
  changed: (key: string, text: string | null) => void = () => {},
): KeyValueStore {
  /** What was in each record when it was opened or written last. It still is while the very same sealed text lies there. */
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
        // The record can be read all the same. A later reading tries again.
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

/** Whether what lies in a storage under this name is sealed. */
export const liesSealed = (key: string, text: string | null): boolean =>
  isSealed(key) && text?.startsWith(MARK) === true;

/** The names of the sealed records in a storage. */
export const sealedKeys = (storage: Storage): readonly string[] =>
  Object.keys(storage).filter((key) => liesSealed(key, storage.getItem(key)));
