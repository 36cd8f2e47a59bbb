import type { VNode } from 'preact';
import type { BoardsStart } from '../../../lib/board/frame.ts';
import type { BoardPerson } from '../../../lib/board/ports.ts';
import type { RelayPace } from '../../../lib/board/relays/budget.ts';
import type { PlosketDatabase } from '../../../lib/board/store/open-database.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import type { Life } from '../../../lib/flow/life.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import type { WebOrigin } from '../../../lib/links/own-links.ts';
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

/** What every screen of a person's boards works with, as long as that person is signed in at this window. */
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
  readonly pace: RelayPace;
  /** The relays that a new board may use. */
  readonly relays: readonly string[];
  /** The file servers that may keep the person's list of boards. */
  readonly fileServers: readonly string[];
  /** What stands before the "#" of a board's link. */
  readonly linkBase: string;
  /** What people get of that link depends on it. */
  readonly webOrigin: WebOrigin;
  readonly textSize: TextSizeSetting;
  readonly theme: ThemeSetting;
  readonly drafts: Drafts;
  readonly dialogs: DialogQueue;
  readonly saved: SavedBoards;
  readonly ways: WaysIn;
  readonly open: OpenBoards;
  /** The person's boards for the search. */
  readonly others: OtherBoards;
  /** The account of a person who signed in on this page. Null inside the chat page, which has its own. */
  readonly account: OwnAccount | null;
  /** Tells how long the browser keeps the boards. */
  readonly storage: StorageEnvironment;
  /** The callbacks and services of the chat page around this one. */
  readonly host: Omit<BoardsStart, 'person' | 'invitation' | 'isMoved'>;
  /** Registers a reader of what would be lost if the page went away now. Gives what ends that. */
  hold(read: () => PageHolds): () => void;
  /** Shows a screen in place of the present one. */
  show(screen: Screen): ShownScreen;
  /** Goes to the screen with this address, such as "#/new". */
  go(address: string): void;
  /** Shows a short sentence at the bottom of the page, whatever is on screen. */
  announce(text: string): void;
  /** Shows where a link to a board leads. Null stands for a link that is cut short. */
  openInvitation(link: string | null): void;
  /** The link that was opened last, until it has led onto its board. */
  invitation: Invitation | 'broken' | null;
  /** The id of the last board that was made for a chat. It is shared there once it opens. */
  madeForChat: string | null;
  /** A sentence that the list shows once, about a board that has gone from this device. */
  removed: string | null;
};

export type OwnAccount = {
  /** The way in which the person signed in, such as "a browser extension". */
  readonly signedInWith: string;
  /** Signs out after asking the person. Throws the sentence for the person when that is not possible. */
  signOut(): Promise<void>;
};

export type Screen = {
  /** The text for the title of the window. */
  readonly title: string;
  /** A selector for the element that gets the focus first, in place of the heading. */
  readonly focus?: string;
  view(): VNode;
};

/** A screen until another one takes its place. Services of the screen register their end here. */
export type ShownScreen = Pick<Life, 'current' | 'signal' | 'onClose'> & { redraw(): void };
