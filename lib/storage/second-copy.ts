import { type Clock, pause } from '../flow/clock.ts';

/**
 * The engine writes `localStorage` to the disk late, and starts it anew when the disk is full. So a database that is written at
 * once has a second copy of the records, from which lost ones are restored.
 *
 * To tell which version is newer, each change has a number. `localStorage` keeps the last number, and loses it with the record:
 *
 *     the copy        room: change 7    draft: change 9
 *     localStorage    the last change was 8, so only the draft is older there
 *
 * A `localStorage` that was started anew has only the numbers of later changes, which say nothing about the earlier records. It
 * also lacks the mark that the first window writes. Without this mark, every missing record counts as lost.
 */
export type SecondCopy = {
  /** Restores the records that the storage has lost. No record may be read before that. Rejects when the copy cannot be read. */
  bringBack(): Promise<void>;
  /** Call this after each change, with the text that is now in storage, or null. */
  changed(name: string, text: string | null): void;
  /** Removes records from the copy and from the storage. When the copy cannot be written, this rejects and all of them stay. */
  removeAll(names: readonly string[]): Promise<void>;
  /** The listener is called with true when the copy cannot be written, and with false when it can again. */
  follow(listener: (isStuck: boolean) => void): void;
  /** Whether the present contents of such records are missing on the disk, so that the next start would not have them. */
  wouldLose(isMeant: (name: string) => boolean): boolean;
};

/** The last change of a record. `text` is null when the record was removed. */
export type Copy = { readonly text: string | null; readonly number: number };

export type CopyDatabase = {
  read(): Promise<ReadonlyMap<string, Copy>>;
  /**
   * When this resolves, all changes are on the disk. When it rejects, none is. A later change of a record from another window
   * stays.
   */
  write(changes: ReadonlyMap<string, Copy>): Promise<void>;
  /** Forgets that these records were removed, unless they have changed since. */
  forget(removed: ReadonlyMap<string, Copy>): Promise<void>;
  /** Replaces everything in the database with these copies. */
  replaceAll(copies: ReadonlyMap<string, Copy>): Promise<void>;
};

export type SecondCopyNeeds = {
  readonly storage: () => Storage;
  readonly database: CopyDatabase;
  readonly clock: Clock;
  /** Whether a record has a copy, by its name and its text. */
  readonly isCopied: (name: string, text: string | null) => boolean;
  /** Records without a copy that are removed to make room for restored ones. */
  readonly mayGo: (name: string) => boolean;
  /** Whether the storage is as the disk has it, and no other window may still write an old change. */
  readonly isFirst: () => Promise<boolean>;
};

/** Both are plain, because they are read before the key is available. */
const LAST_NUMBER = 'quendle-copy.last-number';
const MARK = 'quendle-copy.complete';

/**
 * The copy keeps here the number under which this browser forgot everything. A storage that has only earlier numbers was not
 * yet emptied on the disk when the engine ended.
 */
export const LAST_FORGETTING = 'quendle-copy.last-forgetting';

const PAUSE_WHILE_STUCK_MS = 2000;

export function createSecondCopy(needs: SecondCopyNeeds): SecondCopy {
  const { storage, database, clock, isCopied, mayGo, isFirst } = needs;
  /** The changes that the database does not have yet. */
  const missing = new Map<string, Copy>();
  let lastNumber = 0;
  let isWriting = false;
  let isStuck = false;
  let tell = (_isStuck: boolean) => {};

  /** Higher than every earlier number, even after the storage was replaced or the clock set back. */
  function nextNumber(): number {
    lastNumber = Math.max(clock.nowMs(), lastNumber + 1, numberIn(storage()) + 1);
    return lastNumber;
  }

  function setStuck(now: boolean): void {
    if (isStuck === now) return;
    isStuck = now;
    tell(now);
  }

  async function writeMissing(): Promise<void> {
    if (isWriting) return;
    isWriting = true;
    // changes that happen together are written together
    await null;
    while (missing.size > 0) {
      const changes = new Map(missing);
      try {
        await database.write(changes);
        for (const [name, copy] of changes) if (missing.get(name) === copy) missing.delete(name);
        setStuck(false);
      } catch (error) {
        if (!isStuck) console.error('What changes here cannot be written to the disk:', error);
        setStuck(true);
        await pause(clock, PAUSE_WHILE_STUCK_MS);
      }
    }
    isWriting = false;
  }

  function putBack(name: string, text: string): void {
    try {
      storage().setItem(name, text);
    } catch {
      for (const each of Object.keys(storage()).filter(mayGo)) storage().removeItem(each);
      storage().setItem(name, text);
    }
  }

  /** Once everything is restored, the storage is right: a change or removal may not have reached the copy. */
  function takeOver(copies: ReadonlyMap<string, Copy>): void {
    for (const name of new Set([...copies.keys(), ...Object.keys(storage())])) {
      const text = storage().getItem(name);
      const isThere = text === (copies.get(name)?.text ?? null);
      if (!isThere && isCopied(name, text)) missing.set(name, { text, number: lastNumber });
    }
    void writeMissing();
  }

  return {
    async bringBack() {
      // read before the storage, because another window may be writing
      const [copies, isFirstPage] = await Promise.all([database.read(), isFirst()]);
      if (isFromBeforeForgetting(storage(), copies)) storage().clear();
      const last = numberIn(storage());
      const hasMark = storage().getItem(MARK) !== null;
      const isMissing = (name: string) => storage().getItem(name) === null;
      const isLost = ([name, copy]: [string, Copy]) => copy.number > last || (!hasMark && isMissing(name));
      const isOver = ([name, copy]: [string, Copy]) => hasMark && copy.text === null && isMissing(name);
      const [lost, over] = [[...copies].filter(isLost), [...copies].filter(isOver)];

      for (const [name, { text }] of lost) {
        if (text === null) storage().removeItem(name);
        else putBack(name, text);
      }
      lastNumber = highestNumber(storage(), copies);
      setLastNumber(storage(), lastNumber);
      // only the first page does this: a later one may still see records that the engine has replaced on the disk
      if (isFirstPage) storage().setItem(MARK, '1');
      takeOver(copies);
      // not awaited: when it fails, the next start does it
      if (isFirstPage && over.length > 0) database.forget(new Map(over)).catch(() => {});
    },

    changed(name, text) {
      if (!isCopied(name, text)) return;
      const number = nextNumber();
      missing.set(name, { text, number });
      void writeMissing();
      setLastNumber(storage(), number);
    },

    async removeAll(names) {
      const number = nextNumber();
      await database.write(new Map(names.map((name) => [name, { text: null, number }])));
      for (const name of names) storage().removeItem(name);
      setLastNumber(storage(), number);
    },

    follow(listener) {
      tell = listener;
      if (isStuck) listener(true);
    },

    wouldLose: (isMeant) => isStuck && [...missing].some(([name, { text }]) => text !== null && isMeant(name)),
  };
}

export const isFromBeforeForgetting = (storage: Storage, copies: ReadonlyMap<string, Copy>): boolean =>
  numberIn(storage) < (copies.get(LAST_FORGETTING)?.number ?? 0);

/** The number for a change that is later than all in the storage and in the copy. */
export const numberAbove = (storage: Storage, copies: ReadonlyMap<string, Copy>, clock: Clock): number =>
  Math.max(clock.nowMs(), highestNumber(storage, copies) + 1);

export const setLastNumber = (storage: Storage, number: number): void => storage.setItem(LAST_NUMBER, String(number));

const highestNumber = (storage: Storage, copies: ReadonlyMap<string, Copy>): number =>
  [...copies.values()].reduce((highest, { number }) => Math.max(highest, number), numberIn(storage));

function numberIn(storage: Storage): number {
  const number = Number(storage.getItem(LAST_NUMBER));
  return Number.isSafeInteger(number) ? number : 0;
}
