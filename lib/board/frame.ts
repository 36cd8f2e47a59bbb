import type { AgentRoom } from './agents/agent-room.ts';
import type { BoardPerson } from './ports.ts';
import type { CardSnapshot } from './view.ts';

declare global {
  interface Window {
    /** The boards page sets this before it says `plosket-ready`. */
    plosketEmbed?: BoardsFrame;
  }
}

/** The keys of the program's menu, which takes them before they reach the page in the frame. */
export type MenuKeys = {
  /** Opens the search of the board on screen. Gives false when there is none. */
  search(): boolean;
  showShortcuts(): void;
};

/** The window of the boards page, as the chat page around it sees it. */
export type BoardsFrame = MenuKeys & {
  /** Starts the page, once for each window. Resolves when its first screen is shown. */
  start(options?: BoardsStart): Promise<void>;
  /** Stores what is being written, so that the board can open in another window. Rejects while something is still open. */
  prepareMove(): Promise<void>;
  hasPendingEdits(): boolean;
  /** Shows where a link to a board or a card leads. Rejects as `prepareMove` does. */
  openInvitation(link: string): Promise<void>;
};

/** What the chat page hands in: functions, plain data and a signal. Errors and files from the other page fail `instanceof` here. */
export type BoardsStart = {
  /** The person who is signed in on the chat page. Without it, the boards page signs people in by itself. */
  readonly person?: BoardPerson;
  /** A link to open. It never stands in the frame's address, which the browser writes to the disk. */
  readonly invitation?: string;
  /** Whether the board was moved here from another window: this window writes on it from now on. */
  readonly isMoved?: boolean;
  /** The name that the person goes by in chats. */
  ownName?(): string | null;
  /** Is told which board is on screen, or that none is. */
  onBoard?(board: NamedBoard | null): void;
  /** Is told of the person's boards each time that they look at the list. */
  onBoards?(boards: readonly ListedBoard[]): void;
  /** Gives the chat to which the board on screen belongs. Rejects with the sentence to show. */
  agentRoom?(): Promise<AgentRoom>;
  /** Puts a card into a message that the person is writing in the board's chat. */
  discuss?(boardId: string, card: CardSnapshot): void;
  /** Shows the account of the person, whom the chat page has signed in. */
  openAccount?(): void;
  /** Gives the chat into which this person can put boards of their own, or null when there is none now. */
  roomShare?(): RoomShare | null;
  /** Is given the function that shares the board on screen with that chat, and null once it cannot be shared. */
  onRoomShareReady?(share: (() => void) | null): void;
};

export type RoomShare = {
  readonly name: string;
  /** Sends the board's link to the chat. Rejects with the sentence to show. */
  publish(board: NamedBoard, link: string): Promise<void>;
};

export type NamedBoard = { readonly boardId: string; readonly name: string };
export type ListedBoard = { readonly boardId: string; readonly name: string; readonly ended: boolean };
