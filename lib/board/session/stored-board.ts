import * as Y from 'yjs';
import { type BoardClock, type BoardDocument, openBoardDocument } from '../document/board-document.ts';
import { deriveClientId } from '../encoding/client-ids.ts';
import type { BoardTurn, EditWriter } from '../ports.ts';
import type { BoardCounters } from '../store/board-rows.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import type { BoardRows } from '../store/rows.ts';
import type { StoreName } from '../store/schema.ts';
import type { ReplacedChange } from '../view.ts';
import { createDocumentCopies, type DocumentCopies } from './document-copies.ts';
import { assertNotEnded, checkFence } from './fence.ts';
import { createKnownRows } from './known-rows.ts';
import { applyAll, BOARD_STORES, type BoardFacts, readBoard, readFacts, setOwnClient } from './load-document.ts';

/** A board's rows and its document, as they hold on the disk. Knows neither screen nor relays. */
export type StoredBoard = {
  readonly counters: BoardCounters;
  readonly facts: BoardFacts;
  readonly board: BoardDocument;
  /**
   * Runs one transaction over the stores and `counters`. Nothing of it holds when the step throws, or when another session has the board.
   */
  write<T>(
    stores: readonly StoreName[],
    step: (turn: BoardTurn) => Promise<T>,
    how?: { readonly mayHaveEnded?: boolean },
  ): Promise<T>;
  /** An own edit, which the document has already, is stored. */
  wrote(update: Uint8Array): void;
  /** Reads all anew. What the document has and the disk has not is gone then. */
  reload(): Promise<void>;
};

/** What came of one transaction, beside what the rows say. */
export type StoredChanges = {
  /** Others have changed the document. */
  readonly isByOthers: boolean;
  /** The transaction has written rows. */
  readonly hasWritten: boolean;
  readonly replaced: readonly Omit<ReplacedChange, 'id'>[];
};

export type StoredBoardNeeds = {
  readonly boardId: string;
  readonly device: string;
  readonly database: PlosketDatabase;
  readonly clock: BoardClock;
  /** The fence that this session has claimed. */
  readonly writer: string;
  changed(changes: StoredChanges): void;
  edited(writer: EditWriter): void;
  /** Ends the session: there is no telling any more what is stored. */
  lost(): void;
};

export async function openStoredBoard(needs: StoredBoardNeeds): Promise<StoredBoard> {
  const { boardId, device, database, clock, writer, changed, edited, lost } = needs;
  const known = createKnownRows();
  let { counters, facts, board, copies } = await load();

  async function load() {
    const rows = await database.read(BOARD_STORES, (all) => readBoard(all.ofBoard(boardId), device));
    checkFence(rows.counters, { ...rows.counters, writer });
    const doc = applyAll(new Y.Doc(), rows);
    setOwnClient(doc, rows, device);
    return { ...rows, board: openBoardDocument(clock, doc), copies: createDocumentCopies(doc) };
  }

  async function reload(): Promise<void> {
    const before = board.doc;
    try {
      ({ counters, facts, board, copies } = await load());
    } catch (error) {
      lost();
      throw error;
    }
    before.destroy();
  }

  /** Brings what is in memory to what has just been stored. */
  async function follow(next: BoardCounters, isRebuilt: boolean): Promise<boolean> {
    if (next.k !== counters.k) board.doc.clientID = deriveClientId(boardId, device, next.k);
    counters = next;
    if (!isRebuilt) {
      try {
        const isByOthers = copies.accept();
        if (isByOthers) board.lastChange = [];
        return isByOthers;
      } catch (error) {
        console.warn('boards: an edit that was stored is read from there:', error);
      }
    }
    await reload();
    return true;
  }

  return {
    get counters() {
      return counters;
    },
    get facts() {
      return facts;
    },
    get board() {
      return board;
    },
    wrote(update) {
      copies.wrote(update);
      edited('this-device');
    },
    reload,
    async write(stores, step, { mayHaveEnded = false } = {}) {
      if (!mayHaveEnded) assertNotEnded(facts.ended);
      const covered = new Set<StoreName>(['counters', ...stores]);
      const written = database.write([...covered], async (all) => {
        const rows = known.over(all.ofBoard(boardId));
        const turn = beginTurn(rows, counters, board.doc, copies);
        const fenced = rows.get('counters').then((found) => checkFence(found, counters));
        const [, result] = await Promise.all([fenced, step(turn.steps)]);
        const stored = turn.end();
        if (stored.counters.revision !== counters.revision) await rows.put('counters', stored.counters);
        return {
          result,
          ...stored,
          facts: covered.has('boards') ? await readFacts(rows) : facts,
          hasWritten: all.hasWritten(),
        };
      });
      const stored = await written.catch((error) => {
        copies.refuse();
        known.forget();
        throw error;
      });
      facts = stored.facts;
      const isByOthers = await follow(stored.counters, stored.isRebuilt);
      changed({ isByOthers, hasWritten: stored.hasWritten, replaced: stored.replaced });
      if (isByOthers) edited('others');
      return stored.result;
    },
  };
}

function beginTurn(rows: BoardRows, found: BoardCounters, doc: Y.Doc, copies: DocumentCopies) {
  const replaced: Omit<ReplacedChange, 'id'>[] = [];
  let counters = found;
  let isRebuilt = false;
  const save = (changes: Partial<BoardCounters>) => {
    counters = { ...counters, ...changes, revision: found.revision + 1 };
  };

  const steps: BoardTurn = {
    rows,
    doc,
    get counters() {
      return counters;
    },
    apply: (update) => copies.try(update),
    showReplaced: (changes) => void replaced.push(...changes),
    reload() {
      isRebuilt = true;
      save({ documentGeneration: (found.documentGeneration ?? 0) + 1 });
    },
    save,
  };
  return { steps, end: () => ({ counters, isRebuilt, replaced }) };
}
