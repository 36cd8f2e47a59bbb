import * as Y from 'yjs';

/**
 * The document in two copies. What others send is tried on the second one, and only what was taken and stored comes to the first. Trying it
 * on a new copy each time would cost half a second on a large board.
 */
export type DocumentCopies = {
  /** Gives the second copy with the update on it. When the library can't take it, that copy may be half changed: it is made anew. */
  try(update: Uint8Array): Y.Doc;
  /** All that was tried is stored: the first copy gets it too. Says whether there was any. */
  accept(): boolean;
  /** Nothing of it was stored. */
  refuse(): void;
  /** An own edit is on the first copy, and stored. */
  wrote(update: Uint8Array): void;
};

/** The origin of changes that another member has made. */
export const FROM_OTHERS = Symbol('from others');

export function createDocumentCopies(doc: Y.Doc): DocumentCopies {
  let second: Y.Doc | null = null;
  let tried: Uint8Array[] = [];
  /** Own edits that only the first copy has. */
  let missing: Uint8Array[] = [];

  function drop(): void {
    second?.destroy();
    second = null;
    missing = [];
  }

  function bringUpToDate(): Y.Doc {
    if (!second) {
      second = new Y.Doc();
      missing = [Y.encodeStateAsUpdate(doc), ...tried];
    }
    for (const update of missing.splice(0)) Y.applyUpdate(second, update);
    return second;
  }

  return {
    try(update) {
      try {
        const copy = bringUpToDate();
        Y.applyUpdate(copy, update);
        if (copy.store.pendingStructs || copy.store.pendingDs)
          throw new Error('The edit builds on others that are missing.');
        tried.push(update);
        return copy;
      } catch (error) {
        drop();
        throw error;
      }
    },
    accept() {
      const taken = tried;
      tried = [];
      for (const update of taken) Y.applyUpdate(doc, update, FROM_OTHERS);
      return taken.length > 0;
    },
    refuse() {
      if (tried.length > 0) drop();
      tried = [];
    },
    wrote(update) {
      if (second) missing.push(update);
    },
  };
}
