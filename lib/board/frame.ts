import type { BoardPerson } from './ports.ts';

declare global {
  interface Window {
    /** Only the boards page has it, from its `plosket-ready` on. */
    plosketEmbed?: BoardsFrame;
  }
}

/** In which a device keeps its boards. There is none before the first one. */
export const BOARDS_DATABASE = 'plosket';

/** The boards page's window as the chat page sees it, which shows it in a frame. */
export type BoardsFrame = {
  /** Once for each window. Resolves when its first screen is shown. */
  start(options?: BoardsStart): Promise<void>;
  /** Ends what is being written, so that the board can open elsewhere. Rejects while something is still open. */
  prepareMove(): Promise<void>;
  hasPendingEdits(): boolean;
  /** Opens the search of the board on screen. False when there is none. */
  search(): boolean;
  showShortcuts(): void;
};

export type BoardsStart = {
  /** Who is signed in on the chat page. Without them, the boards page asks by itself. */
  readonly person?: BoardPerson;
};
