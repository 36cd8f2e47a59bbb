import type { VNode } from 'preact';
import type { BoardsStart } from '../../../lib/board/frame.ts';
import type { BoardPerson } from '../../../lib/board/ports.ts';
import type { PlosketDatabase } from '../../../lib/board/store/open-database.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import type { Life } from '../../../lib/flow/life.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import type { DialogQueue } from '../../../lib/ui/dialog-queue.ts';
import type { TextSizeSetting } from '../../../lib/ui/kept-text-size.ts';
import type { ThemeSetting } from '../appearance/theme.ts';
import type { Drafts } from '../board/drafts.ts';
import type { OpenBoardRelays } from './network.ts';
import type { OpenBoards } from './open-boards.ts';
import type { PageHolds } from './page-holds.ts';
import type { SavedBoards } from './saved-boards.ts';
import type { WaysIn } from './ways-in.ts';

/** What each screen of somebody's boards works with, for as long as they are the person at this window. */
export type PersonBoards = Pick<Life, 'current' | 'signal' | 'onClose'> & {
  readonly document: Document;
  readonly person: BoardPerson;
  /** The public key of this device. */
  readonly device: string;
  readonly database: PlosketDatabase;
  readonly clock: Clock;
  readonly lock: Lock;
  readonly fetch: typeof fetch;
  readonly openRelays: OpenBoardRelays;
  /** Those that a new board may use. */
  readonly relays: readonly string[];
  /** Those that may keep the person's list of boards. */
  readonly fileServers: readonly string[];
  /** What stands before the "#" of a board's link. */
  readonly linkBase: string;
  readonly textSize: TextSizeSetting;
  readonly theme: ThemeSetting;
  readonly drafts: Drafts;
  readonly dialogs: DialogQueue;
  readonly saved: SavedBoards;
  readonly ways: WaysIn;
  readonly open: OpenBoards;
  /** What the chat page wants to hear of, and lends. */
  readonly host: Omit<BoardsStart, 'person' | 'invitation'>;
  /** Says what would be lost if the page went away now. Gives the end of that. */
  hold(read: () => PageHolds): () => void;
  /** Fills the page, in place of what is there. */
  show(screen: Screen): ShownScreen;
  /** To the screen with this address, such as "#/new". */
  go(address: string): void;
  /** A short sentence below, whatever is on screen. */
  announce(text: string): void;
  /** A link that somebody has opened, until it has led onto its board. */
  invitation: Invitation | null;
};

export type Screen = {
  /** In the title of the window. */
  readonly title: string;
  view(): VNode;
};

/** A screen until another one takes its place. What serves it registers here how it ends. */
export type ShownScreen = Pick<Life, 'current' | 'signal' | 'onClose'> & { redraw(): void };

export type Invitation = {
  /** Null for one that cannot be read. */
  readonly link: string | null;
  /** What the link calls the board. */
  readonly name: string | null;
};
