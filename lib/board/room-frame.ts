import type { MenuKeys } from './frame.ts';
import type { AttachmentReference, CardSnapshot } from './view.ts';

declare global {
  interface Window {
    /** The page of a room's board sets this before it says `plosket-room-ready`. */
    plosketRoomBoard?: RoomBoardFrame;
  }
}

/** The window of a room's board as the chat page sees it, which shows it beside the conversation. */
export type RoomBoardFrame = MenuKeys & {
  /** Once for each window. Throws when the board cannot be shown. */
  start(host: RoomBoardHost): void;
  /** Opens a card, or the board alone. */
  show(cardId?: string): void;
  /** Whether a field has text that is neither saved nor kept on this device. */
  readonly hasPendingEdits: boolean;
};

/** What keeps the board of a room: its chat. The board's page keeps nothing of its own. */
export type RoomBoardHost = {
  /** The public key of the person who writes here. */
  readonly self: string;
  /** All that the room has of the board, as one update. */
  state(): ArrayLike<number>;
  /** Stores and sends a change. It refuses one by throwing. */
  push(update: Uint8Array): void;
  /** Hears what others have changed. Gives the end of that. */
  subscribe(listener: (update: ArrayLike<number>) => void): () => void;
  /** Hears when members or status have changed. */
  changed?(listener: () => void): (() => void) | undefined;
  members(): readonly { readonly pubkey: string; readonly name: string }[];
  status?(): string | null;
  readonly files?: RoomBoardFiles;
  discuss?(card: CardSummary): void;
  invite?(): void;
  assign?(card: CardSummary): void;
  save?(file: Blob, name: string): unknown;
  readonly drafts?: RoomBoardDrafts;
  /** Ends the page's work. */
  readonly signal?: AbortSignal;
};

/** Keeps what the person is writing on the board, as one text that only the board's page reads. */
export type RoomBoardDrafts = {
  /** Gives what was left there, or an empty text. */
  read(): string;
  /** Gives false when this device does not keep it. */
  keep(text: string): boolean;
};

export type RoomBoardFiles = {
  /**
   * Fails with a sentence for the person. Where another server is offered to them, `nextServer` of the error is its origin. Once
   * they have pressed its name, it is handed back as `server`.
   */
  add(file: File, signal: AbortSignal, progress: (line: string) => void, server?: string): Promise<UploadedFile>;
  open(file: UploadedFile, mode: 'open' | 'download'): void;
};

export type UploadedFile = Omit<AttachmentReference, 'id' | 'addedAt'>;

export type CardSummary = Pick<CardSnapshot, 'id' | 'title' | 'description'>;
