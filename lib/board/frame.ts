import type { AgentRoom } from './agents/agent-room.ts';
import type { BoardPerson } from './ports.ts';
import type { CardSnapshot } from './view.ts';

declare global {
  interface Window {
    /** Only the boards page has it, from its `plosket-ready` on. */
    plosketEmbed?: BoardsFrame;
  }
}

/** The program's menu takes these keys before they reach the page in the frame. */
export type MenuKeys = {
  /** Opens the search of the board on screen. False when there is none. */
  search(): boolean;
  showShortcuts(): void;
};

/** The boards page's window as the chat page sees it, which shows it in a frame. */
export type BoardsFrame = MenuKeys & {
  /** Once for each window. Resolves when its first screen is shown. */
  start(options?: BoardsStart): Promise<void>;
  /** Ends what is being written, so that the board can open elsewhere. Rejects while something is still open. */
  prepareMove(): Promise<void>;
  hasPendingEdits(): boolean;
  /** Shows where a link to a board or a card leads. Rejects as `prepareMove` does. */
  openInvitation(link: string): Promise<void>;
};

/** Functions, plain data and a signal: errors and files from the other page fail `instanceof` here. */
export type BoardsStart = {
  /** Who is signed in on the chat page. Without them, the boards page asks by itself. */
  readonly person?: BoardPerson;
  /** A link to open. It never stands in the frame's address, which the engine writes down. */
  readonly invitation?: string;
  /** The board was moved here from another window: it is written here from now on. */
  readonly isMoved?: boolean;
  /** Another board is on screen, or none. */
  onBoard?(board: NamedBoard | null): void;
  /** Each time that the person looks at the list of their boards. */
  onBoards?(boards: readonly ListedBoard[]): void;
  /** The chat to which the board on screen belongs. Rejects with the sentence to show. */
  agentRoom?(): Promise<AgentRoom>;
  /** Puts the card into a message that is being written in that chat. */
  discuss?(boardId: string, card: CardSnapshot): void;
  /** The chat into which this person can put boards of their own; null when there is none now. */
  roomShare?(): RoomShare | null;
  /** Gives what shares the board on screen with that chat, and null once it cannot be shared. */
  onRoomShareReady?(share: (() => void) | null): void;
};

export type RoomShare = {
  readonly name: string;
  /** Tells the chat the link by which one joins the board. Rejects with the sentence to show. */
  publish(board: NamedBoard, link: string): Promise<void>;
};

export type NamedBoard = { readonly boardId: string; readonly name: string };
export type ListedBoard = { readonly boardId: string; readonly name: string; readonly ended: boolean };
