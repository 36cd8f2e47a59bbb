import { type Clock, pause } from '../flow/clock.ts';

/**
 * The engine writes `localStorage` late, and begins it anew when the disk is full. So its records lie a second time in a database
 * that is written at once, and what `localStorage` has lost comes back from there.
 *
 * Which of the two is newer? Each change has a number, which `localStorage` keeps beside the record and loses together with it:
 *
 *     the copy        room: change 7    draft: change 9
 *     localStorage    the last change was 8, so only the draft is older there
 *
 * Once `localStorage` was replaced, it has the numbers of later changes, and they tell nothing about what else was there. Then the
 * mark is missing that the first window leaves behind: whatever is not there counts as lost.
 */
export type SecondCopy = {
  /** Puts back what the storage has lost. Nobody may read a record before. Rejects when the copy cannot be read. */
  bringBack(): Promise<void>;
  /** To be called after each change, with the text as it lies in the storage now, or null. */
  changed(name: string, text: string | null): void;
  /** Removes records here and in the storage. Where the copy cannot be written it rejects, and they all stay. */
  removeAll(names: readonly string[]): Promise<void>;
  /** The listener hears when the copy cannot be written, and when it can again. */
  follow(listener: (isStuck: boolean) => void): void;
  /** Whether the disk does not take what stands in such records now: it would be gone at the next start. */
  wouldLose(isMeant: (name: string) => boolean): boolean;
};

/** A record's last change. `text` is null when the record was removed. */
export type Copy = { readonly text: string | null; readonly number: number };

export type CopyDatabase = {
  read(): Promise<ReadonlyMap<string, Copy>>;
  /** They are on the disk when this resolves, all or none. A record's later change, which came from another window, stays. */
  write(changes: ReadonlyMap<string, Copy>): Promise<void>;
  /** Forgets that these were removed, unless they have changed since. */
  forget(removed: ReadonlyMap<string, Copy>): Promise<void>;
  /** Nothing else is there when this resolves. */
  replaceAll(copies: ReadonlyMap<string, Copy>): Promise<void>;
};

export type SecondCopyNeeds = {
  readonly storage: () => Storage;
  readonly database: CopyDatabase;
  readonly clock: Clock;
  /** Whether a record has a copy, by its name and by what lies there. */
  readonly isCopied: (name: string, text: string | null) => boolean;
  /** Records without a copy that make way for those that come back. */
  readonly mayGo: (name: string) => boolean;
  /** Whether the storage is as the disk has it, and no other window may still write an old change. */
  readonly isFirst: () => Promise<boolean>;
};

/** Both lie in the clear: they are read before the key is there. */
const LAST_NUMBER = 'quendle-copy.last-number';
const MARK = 'quendle-copy.complete';

/**
 * In the copy, the number under which this browser forgot everything. A storage that knows only earlier changes is one that the
 * engine had not emptied on the disk when it ended.
 */
export const LAST_FORGETTING = 'quendle-copy.last-forgetting';

const PAUSE_WHILE_STUCK_MS = 2000;

export function createSecondCopy(needs: SecondCopyNeeds): SecondCopy {
  const { storage, database, clock, isCopied, mayGo, isFirst } = needs;
  /** What the database lacks. */
  const missing = new Map<string, Copy>();
  let lastNumber = 0;
  let isWriting = false;
  let isStuck = false;
  let tell = (_isStuck: boolean) => {};

  /** Above every number so far, also when the storage was replaced or the clock put back. */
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
    // what changes together is written together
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

  /** Once everything is back, the storage is right: a write or a removal may not have reached the copy. */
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
      // before the storage: another window may be writing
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
      // not by a later page: it may still see what the engine has replaced on the disk
      if (isFirstPage) storage().setItem(MARK, '1');
      takeOver(copies);
      // not waited for: where it fails, the next start does it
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

/** For a change that comes after all that the storage and the copy know of. */
export const numberAbove = (storage: Storage, copies: ReadonlyMap<string, Copy>, clock: Clock): number =>
  Math.max(clock.nowMs(), highestNumber(storage, copies) + 1);

export const setLastNumber = (storage: Storage, number: number): void => storage.setItem(LAST_NUMBER, String(number));

const highestNumber = (storage: Storage, copies: ReadonlyMap<string, Copy>): number =>
  [...copies.values()].reduce((highest, { number }) => Math.max(highest, number), numberIn(storage));

function numberIn(storage: Storage): number {
  const number = Number(storage.getItem(LAST_NUMBER));
  return Number.isSafeInteger(number) ? number : 0;
}
