/** One change of a record. The later of two changes has the higher place. */
export type Change = { readonly text: string | null; readonly place: number };

/**
 * Plays the engine's `localStorage`: all windows see a change at once, and the disk gets it late. The disk may lose everything,
 * even while windows still see it.
 */
export function createLateStorage() {
  let seen = new Map<string, Change>();
  let onDisk = new Map<string, Change>();
  let unsaved: [string, Change][] = [];
  /** Records that the engine could not open at this start, and may find again at the next one. */
  let unopened: typeof onDisk | null = null;
  let place = 0;

  function write(name: string, text: string | null, at = ++place): void {
    const change = { text, place: at };
    seen.set(name, change);
    unsaved.push([name, change]);
  }
  const methods = {
    getItem: (name: string) => seen.get(name)?.text ?? null,
    setItem: (name: string, text: string) => write(name, text),
    removeItem: (name: string) => write(name, null),
    /** Clearing is no change of a single record: any other change that is known of a record came later. */
    clear() {
      for (const [name, { text }] of seen) if (text !== null) write(name, null, 0);
    },
  };

  return {
    /** `Object.keys` lists the records, as for the real one. */
    storage(): Storage {
      const present = [...seen].filter(([, { text }]) => text !== null);
      return Object.assign(Object.create(methods), Object.fromEntries(present));
    },
    changeOf: (name: string) => seen.get(name),
    /** The place of the last change. */
    get place() {
      return place;
    },
    /** Saves a part of the changes. Except for the first part on a new disk, it may end between a record and its number. */
    save(share: number): void {
      const count = onDisk.size === 0 ? unsaved.length : Math.ceil(unsaved.length * share);
      for (const [name, change] of unsaved.splice(0, count)) onDisk.set(name, change);
    },
    loseAll(windowsSeeIt: boolean): void {
      onDisk = new Map();
      unsaved = [];
      if (!windowsSeeIt) seen = new Map();
    },
    startAgain(canOpen: boolean): void {
      onDisk = unopened ?? onDisk;
      unopened = canOpen ? null : onDisk;
      if (!canOpen) onDisk = new Map();
      seen = new Map(onDisk);
      unsaved = [];
    },
  };
}
