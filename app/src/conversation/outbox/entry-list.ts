import { createListeners, type Listeners } from '../../../../lib/flow/listeners.ts';
import { type Entry, restoreEntry, toSaved } from './outbox-entry.ts';
import type { SavedMessage, SavedMessages } from './saved-messages.ts';

/** The messages in the outbox, in the order in which they came, and the record of them that outlives the program. */
export type EntryList = {
  readonly byId: ReadonlyMap<string, Entry>;
  readonly changes: Listeners;
  put(entry: Entry): void;
  drop(entry: Entry): void;
  /** Nobody has taken it back, deleted or settled it, here or in another window. */
  holds(entry: Entry): boolean;
  /** Gives saved messages that were not in this list, and are now. With `areAtRest`, only those that no window works on. */
  read(most: number, areAtRest?: boolean): Promise<readonly Entry[]>;
  /** What other windows have done meanwhile counts here as well, before anything is written. */
  save(): Promise<void>;
  /**
   * For changes that may go unsaved: at worst the next start sends the same event once more, and relays and readers know
   * it by its id.
   */
  saveIfPossible(): Promise<void>;
};

export function createEntryList(saved: SavedMessages): EntryList {
  const byId = new Map<string, Entry>();
  const changes = createListeners();

  function drop(entry: Entry): void {
    entry.stopTimer();
    entry.stopUpload();
    byId.delete(entry.id);
  }

  const toSave = () => [...byId.values()].flatMap(({ savedAs }) => (savedAs?.durable ? toSaved(savedAs) : []));

  const others = {
    gone(id: string) {
      const entry = byId.get(id);
      if (!entry) return;
      drop(entry);
      changes.tell();
    },
    begun({ id, holdUntil = 0 }: SavedMessage) {
      const entry = byId.get(id);
      if (!entry || entry.acknowledged) return;
      if (entry.state !== 'sending') Object.assign(entry, { state: 'unknown', holdUntil });
      // also one that is being taken back: it may be out already
      Object.assign(entry, { mayBeOut: true, savedAs: entry });
      changes.tell();
    },
    left(message: SavedMessage) {
      if (!byId.has(message.id)) byId.set(message.id, restoreEntry(message));
    },
  };

  const save = () => saved.write(toSave, others);

  async function read(most: number, areAtRest?: boolean): Promise<readonly Entry[]> {
    const found = await saved.read(most, others, areAtRest);
    if (found.length > 0) changes.tell();
    return found.flatMap(({ id }) => byId.get(id) ?? []);
  }

  return {
    byId,
    changes,
    read,
    put: (entry) => void byId.set(entry.id, entry),
    drop,
    holds: (entry) => byId.get(entry.id) === entry && entry.savedAs === entry,
    save,
    saveIfPossible: () => save().catch((error) => console.warn('The outbox could not save what has changed:', error)),
  };
}
