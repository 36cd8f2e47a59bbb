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
import type { OtherBoards } from '../board/options.ts';
import type { Invitation } from './invitation.ts';
import type { OpenBoardRelays } from './network.ts';
import type { OpenBoards } from './open-boards.ts';
import type { PageHolds } from './page-holds.ts';
import type { SavedBoards } from './saved-boards.ts';
import type { StorageEnvironment } from './storage-warning.ts';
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
  /** For the search. */
  readonly others: OtherBoards;
  /** Of somebody who signed in on this page. Inside the chat page, that is the chat page's. */
  readonly account: OwnAccount | null;
  /** How long the browser keeps what is here. */
  readonly storage: StorageEnvironment;
  /** What the chat page wants to hear of, and lends. */
  readonly host: Omit<BoardsStart, 'person' | 'invitation' | 'isMoved'>;
  /** Says what would be lost if the page went away now. Gives the end of that. */
  hold(read: () => PageHolds): () => void;
  /** Fills the page, in place of what is there. */
  show(screen: Screen): ShownScreen;
  /** To the screen with this address, such as "#/new". */
  go(address: string): void;
  /** A short sentence below, whatever is on screen. */
  announce(text: string): void;
  /** Shows where a link to a board leads. Null for one that is cut short. */
  openInvitation(link: string | null): void;
  /** The link that was opened last, until it has led onto its board. */
  invitation: Invitation | 'broken' | null;
  /** The board that was made last to be shared with a chat. It is, once it opens. */
  madeForChat: string | null;
  /** What the list says once, of a board that has gone from this device. */
  removed: string | null;
};

export type OwnAccount = {
  /** Such as "a browser extension". */
  readonly signedInWith: string;
  /** Asks first. Throws the sentence for the person when they can't. */
  signOut(): Promise<void>;
};

export type Screen = {
  /** In the title of the window. */
  readonly title: string;
  /** What has the focus first, in place of the heading. */
  readonly focus?: string;
  view(): VNode;
};

/** A screen until another one takes its place. What serves it registers here how it ends. */
export type ShownScreen = Pick<Life, 'current' | 'signal' | 'onClose'> & { redraw(): void };
