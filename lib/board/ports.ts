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

/** The relays of one board. Answers name the relay that gave them: what one relay holds, another may lack. */
export type BoardRelays = {
  /** Reads all stored events that match, or the newest up to `limit`. Each event is checked, and given once for each relay. */
  readonly stored: StoredQuery;
  /** The same for a person who waits: once one relay has answered, those that are out of reach are left out. */
  readonly storedSoon: StoredQuery;
  /** The same query, to one relay alone. */
  storedAt(relay: string): StoredQuery;
  /** Listens for events that arrive from now on; `line` says whether a relay is being heard. */
  live(
    filters: readonly Filter[],
    hear: {
      event(event: NostrEvent, relay: string): void;
      line(relay: string, open: boolean): void;
    },
  ): () => void;
  publish(relay: string, event: NostrEvent, signal?: AbortSignal): Promise<Publication>;
  /** Sends an event to all relays that are connected now. For events that no relay keeps: nothing tells whether one has arrived. */
  send(event: NostrEvent): void;
  close(): void;
};

/** What one relay did with an event. "returned" only when the relay gave the very event back. */
export type Publication =
  | { readonly status: 'returned' | 'unavailable' }
  | { readonly status: 'refused'; readonly retryable: boolean; readonly reason: string };

/** The person who uses boards here. All work for them ends when they sign out, change account or their sign-in runs out. */
export type BoardPerson = Pick<Life, 'current' | 'signal'> & {
  readonly pubkey: string;
  readonly signer: EventSigner & {
    readonly nip44: Record<'encrypt' | 'decrypt', (peer: string, text: string) => Promise<string>>;
  };
  /** Calls the listener when the person has signed in again after their signer was away. Gives what ends it. */
  onReturn?(listener: () => void): () => void;
};

/** An open board, as screens see it. A room's own board offers the same. */
export type Board = {
  readonly boardId: string;
  readonly isClosed: boolean;
  snapshot(): BoardView;
  /** Calls the listener at once, and again after each change. Gives what ends the subscription. */
  subscribe(listener: (view: BoardView) => void): () => void;
  /** Carries out the command as one edit. Gives the id of the card, column or label that it made. */
  dispatch(command: BoardCommand, note?: ActivityNote): Promise<{ readonly id?: string }>;
  dismissReplaced(id: number): void;
};

/** A line in the history of a card: of the one that `recordId` names, or else of the one that the command made. */
export type ActivityNote = {
  readonly authorPubkey: string;
  readonly recordId?: string;
  readonly text: string;
};

/**
 * A board on which this window writes. Each step on its stored state is one turn. Whatever serves the board registers its end with
 * `onClose`.
 */
export type BoardSession = Board &
  Life & {
    /** The public key of this device. */
    readonly device: string;
    /**
     * Runs one step on the stored board. Turns run one at a time, and a person's command comes before the next waiting turn, so no turn
     * does more than one event needs. `counters` is always among the stores. A board that has ended for this device refuses turns without
     * `mayHaveEnded`.
     */
    turn<T>(
      stores: readonly StoreName[],
      step: (turn: BoardTurn) => Promise<T>,
      how?: { readonly mayHaveEnded?: boolean },
    ): Promise<T>;
    /** Calls the listener after each edit that was stored here. Gives what ends it. */
    onEdit(listener: (writer: EditWriter) => void): () => void;
    /** Calls the listener after each turn that has written anything about the board. Gives what ends it. */
    onChange(listener: () => void): () => void;
    /**
     * Writes on the board as this device. The change is one edit, stored together with what `also` writes. Gives the id of what was made.
     */
    commit(change: BoardChange, also?: AlsoWritten): Promise<{ readonly id?: string }>;
  };

/** A document that was built anew counts as an edit of others. */
export type EditWriter = 'this-device' | 'others';

/** Changes the document in one transaction at most. */
export type BoardChange = (board: BoardDocument) => string | undefined;

export type AlsoWritten = {
  readonly stores: readonly StoreName[];
  write(rows: BoardRows): Promise<void>;
};

export type BoardTurn = {
  /** The rows of this board, in one transaction. The step may await nothing else, or the transaction ends. */
  readonly rows: BoardRows;
  /** The counters as stored, with what this turn has saved so far. */
  readonly counters: BoardCounters;
  /** The document as it is stored. A turn never changes it. */
  readonly doc: Y.Doc;
  /**
   * Applies an edit of another member to a second copy of the document, and gives that copy. `doc` and the screen follow once the
   * transaction is complete, so the edit's row has to be written in the same turn. Throws when the library can't take the edit: nothing has
   * changed then, and the turn goes on.
   */
  apply(update: Uint8Array): Y.Doc;
  /** Tells the person which of their values the edit has replaced. */
  showReplaced(changes: readonly Omit<ReplacedChange, 'id'>[]): void;
  /** Has the document read anew once the transaction is complete. To be called by a turn that has rewritten `docState` or `docUpdates`. */
  reload(): void;
  /** Changes the counters, and raises their revision. Both are stored with the transaction. */
  save(changes: Partial<BoardCounters>): void;
};

/** Follows a board from one epoch to the next. */
export type EpochWatch = {
  /** Reads what this device has missed from all relays that are connected. */
  catchUp(signal: AbortSignal): Promise<void>;
  /** Whether this device knows everything that the relay holds about the board's epochs. */
  isCaughtUp(relay: string): boolean;
  /**
   * Why nothing may be sent in the installed epoch, as far as this device has seen other devices' rekeys and records. With `isMoving`, a
   * later epoch is no reason: the device is on its way there.
   */
  hold(turn: BoardTurn, how?: { readonly isMoving?: boolean }): Promise<BoardHold | null>;
};

/**
 * Why sending waits. Each hold passes by itself, or when the board has moved on. `field` names a change in a newer record that this version
 * can't follow.
 */
export type BoardHold =
  | { readonly reason: 'epoch-entry' | 'later-epoch' | 'competing-epoch' | 'fork-at-checkpoint' | 'record-change' }
  | { readonly reason: 'keeper-rekey'; readonly epoch: number }
  | { readonly reason: 'record-unsupported'; readonly field: string };
