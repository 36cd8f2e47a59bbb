import type * as Y from 'yjs';
import type { Life } from '../flow/life.ts';
import type { EventSigner, Filter, NostrEvent } from '../nostr/event.ts';
import type { StoredQuery } from '../room/events/stored-query.ts';
import type { BoardCommand } from './commands.ts';
import type { BoardDocument } from './document/board-document.ts';
import type { BoardCounters } from './store/board-rows.ts';
import type { BoardRows } from './store/rows.ts';
import type { StoreName } from './store/schema.ts';
import type { BoardView, ReplacedChange } from './view.ts';

/** A board's relays. All is told relay by relay: what one holds, another may lack. */
export type BoardRelays = {
  /** All that is stored and matches, or the newest of it up to `limit`, page by page. Each event checked, each once a relay. */
  readonly stored: StoredQuery;
  /** The same, of one relay alone. */
  storedAt(relay: string): StoredQuery;
  /** What arrives from now on; `line` says whether a relay is being heard. */
  live(
    filters: readonly Filter[],
    hear: {
      event(event: NostrEvent, relay: string): void;
      line(relay: string, open: boolean): void;
    },
  ): () => void;
  publish(relay: string, event: NostrEvent, signal?: AbortSignal): Promise<Publication>;
  /** Says it to all relays that are connected now. For what none of them keeps: nobody can tell whether it arrived. */
  send(event: NostrEvent): void;
  close(): void;
};

/** What one relay did with an event. "returned" only when it gave the very event back. */
export type Publication =
  | { readonly status: 'returned' | 'unavailable' }
  | { readonly status: 'refused'; readonly retryable: boolean; readonly reason: string };

/** Who uses boards here. Ends when they sign out, change or expire: no step asks for itself. */
export type BoardPerson = Pick<Life, 'current' | 'signal'> & {
  readonly pubkey: string;
  readonly signer: EventSigner & {
    readonly nip44: Record<'encrypt' | 'decrypt', (peer: string, text: string) => Promise<string>>;
  };
};

/** An open board, as screens see it. A room's own board offers the same. */
export type Board = {
  readonly boardId: string;
  readonly isClosed: boolean;
  snapshot(): BoardView;
  /** Tells the listener at once how the board stands. Gives what ends it. */
  subscribe(listener: (view: BoardView) => void): () => void;
  /** Gives the id of what the command made. */
  dispatch(command: BoardCommand, note?: ActivityNote): Promise<{ readonly id?: string }>;
  dismissReplaced(id: number): void;
};

/** A line in the history of a card: of the one named here, or of the one that the command made. */
export type ActivityNote = {
  readonly authorPubkey: string;
  readonly recordId?: string;
  readonly text: string;
};

/** Each step on a board's stored state is one turn. What serves the board ends by `onClose`. */
export type BoardSession = Board &
  Life & {
    /** The public key of this device. */
    readonly device: string;
    /**
     * One at a time. What a person does comes before the next turn that waits, so no turn does more than one event needs. `counters` is
     * always among the stores. A board that has ended for this device takes none, unless somebody says so.
     */
    turn<T>(
      stores: readonly StoreName[],
      step: (turn: BoardTurn) => Promise<T>,
      how?: { readonly mayHaveEnded?: boolean },
    ): Promise<T>;
    /** Writes on the board as this device. It is one edit, stored together with what `also` writes. Gives the id of what was made. */
    commit(change: BoardChange, also?: AlsoWritten): Promise<{ readonly id?: string }>;
  };

/** Changes the document in one transaction at most. */
export type BoardChange = (board: BoardDocument) => string | undefined;

export type AlsoWritten = {
  readonly stores: readonly StoreName[];
  write(rows: BoardRows): Promise<void>;
};

export type BoardTurn = {
  /** This board's rows, in one transaction. Await nothing else in it. */
  readonly rows: BoardRows;
  /** Read in that transaction, and fenced. With what this turn has saved so far. */
  readonly counters: BoardCounters;
  /** As it is stored. Never changed here. */
  readonly doc: Y.Doc;
  /**
   * Applies an edit of somebody else to a second copy, and gives that. `doc` and the screen follow once the transaction is complete, so
   * the edit's row belongs into the same turn. Throws when the library can't take the edit: nothing has changed then, and the turn goes on.
   */
  apply(update: Uint8Array): Y.Doc;
  /** Tells the person what of theirs the edit has replaced. */
  showReplaced(changes: readonly Omit<ReplacedChange, 'id'>[]): void;
  /** For whoever wrote `docState` or `docUpdates` anew: the document is read from them once the transaction is complete. */
  reload(): void;
  /** Kept with the revision raised, once the transaction is complete. */
  save(changes: Partial<BoardCounters>): void;
};

/** Follows a board from one epoch to the next. */
export type EpochWatch = {
  /** Reads what was missed of the relays that are there. */
  catchUp(signal: AbortSignal): Promise<void>;
  /** Whether all that the relay knows of the board's epochs is known here, too. */
  isCaughtUp(relay: string): boolean;
  /**
   * Why nothing may be sent in the installed epoch, as far as this device has seen others' rekeys and records. Whoever is moving into a
   * later epoch is not held by that.
   */
  hold(turn: BoardTurn, how?: { readonly isMoving?: boolean }): Promise<BoardHold | null>;
};

/** Each passes by itself, or when the board has moved on. `field` is what a newer record changes and this version can't follow. */
export type BoardHold =
  | { readonly reason: 'epoch-entry' | 'later-epoch' | 'competing-epoch' | 'fork-at-checkpoint' | 'record-change' }
  | { readonly reason: 'keeper-rekey'; readonly epoch: number }
  | { readonly reason: 'record-unsupported'; readonly field: string };
