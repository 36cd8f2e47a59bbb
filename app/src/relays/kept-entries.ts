import { isRecord } from '../../../lib/check.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import type { DeviceStore } from '../records/stores.ts';

/**
 * One record of the store that holds an entry for each of many names. Other windows write the same record: so it is read anew
 * each time, and a change touches its own entry alone.
 */
export class KeptEntries<T> {
  readonly #store: DeviceStore;
  readonly #key: string;
  readonly #read: (value: unknown) => T | null;
  readonly #unsaved = new Map<string, T>();

  constructor(store: DeviceStore, key: string, read: (value: unknown) => T | null) {
    this.#store = store;
    this.#key = key;
    this.#read = read;
  }

  get(name: string): T | null {
    const unsaved = this.#unsaved.get(name);
    if (unsaved !== undefined) return unsaved;
    try {
      return this.#read(this.#stored()[name]);
    } catch {
      return null; // storage is switched off or damaged: the program goes on with what it knows without it
    }
  }

  /** Throws when the entry cannot be kept. */
  set(name: string, value: T): void {
    this.#store.set(this.#key, JSON.stringify({ ...this.#stored(), [name]: value }));
    this.#unsaved.delete(name);
  }

  /** Throws when the record cannot be written. */
  delete(name: string): void {
    this.#unsaved.delete(name);
    const { [name]: gone, ...others } = this.#stored();
    if (gone !== undefined) this.#store.set(this.#key, JSON.stringify(others));
  }

  /** For what must hold although storage refuses it, as long as this window stays open. */
  hold(name: string, value: T): void {
    this.#unsaved.set(name, value);
  }

  /** Throws when storage cannot be read: what cannot be seen must not be written over. */
  #stored(): Readonly<Record<string, unknown>> {
    const text = this.#store.get(this.#key);
    const stored = text === null ? null : parseJson(text);
    return isRecord(stored) ? stored : {};
  }
}
