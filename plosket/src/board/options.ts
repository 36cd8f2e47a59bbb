import type { VNode } from 'preact';
import type { AttachmentReference, BoardView, CardSnapshot } from '../../../lib/board/view.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import type { TextSizeSetting } from '../../../lib/ui/kept-text-size.ts';
import type { MenuItem, MenuSections } from '../../../lib/ui/menu.tsx';
import type { ThemeSetting } from '../appearance/theme.ts';
import type { BoardMember } from '../words/people.ts';
import type { Drafts } from './drafts.ts';
import type { PaletteInput, PaletteItem } from './palette.tsx';
import type { KeptView } from './view-choice.ts';

/** The person who works on the board. */
export type BoardIdentity = { readonly personPubkey: string };

/** The services that a board's screen gets from the page around it. The screen offers nothing for which the service is left out. */
export type BoardPageOptions = {
  readonly clock: Clock;
  /** The drafts of the whole page: typed text outlasts its screen. */
  readonly drafts: Drafts;
  /** Keeps the view in which the person uses this board. Without it, the choice lasts as long as the screen. */
  readonly keptView?: KeptView;
  /** The people who may be on the board. The board itself adds those whom its cards name. */
  members?(): readonly BoardMember[];
  /** The person's other boards, for the search. */
  readonly otherBoards?: OtherBoards;
  /** What the search finds beside the boards. */
  places?(): readonly PaletteItem[];
  /** The text size of the whole page. */
  readonly textSize?: TextSizeSetting;
  readonly theme?: ThemeSetting;
  /** Leads back to the list of boards. */
  readonly leave?: () => void;
  /** The buttons in the header. */
  actions?(view: BoardView): readonly BoardAction[];
  /** Further items of the menu "More board actions". */
  more?(view: BoardView): MenuSections;
  /** Shows how the board travels, and what this device stores. */
  syncStorage?(): void;
  /** A text that stands beside the board's saving status. */
  statusNote?(view: BoardView): string | null;
  /** What helps when the status note tells of something that waits for the person. */
  statusActions?(view: BoardView): readonly BoardAction[];
  /** An element that stands after the status note. */
  statusChip?(view: BoardView): VNode | null;
  /** Notices that stand above the board's lists. */
  notices?(view: BoardView): readonly BoardNotice[];
  /** Calls the listener when one of these services would give something else. */
  onChange?(listener: () => void): () => void;
  readonly files?: BoardFiles;
  /** Shows a short sentence at the bottom of the page. */
  announce?(text: string): void;
  /** Gives the link to a card that people can send to others on the board. */
  cardLink?(cardId: string): string;
  discuss?(cardId: string): void;
  /** Finds the entries of a card's history that one person wrote in the name of another. Gives the writers by the ids of the entries. */
  findFalseNames?(cardId: string): Promise<ReadonlyMap<string, string>>;
  readonly agents?: { readonly label?: string; open(cardId: string): void };
  /** Further items of a card's menu. */
  cardItems?(cardId: string): readonly MenuItem[];
  /** Whether the board stands beside a room's chat. */
  readonly roomBoard?: boolean;
};

export type OtherBoards = Required<Pick<PaletteInput, 'cards' | 'boards' | 'onChange'>> & {
  /** Begins to read the changes since the last time. */
  refresh(): void;
};

export type BoardAction = {
  readonly label: string;
  /** The text for screen readers, where the label alone says too little. */
  readonly name?: string;
  readonly isMain?: boolean;
  readonly isDanger?: boolean;
  /** The people whom the action is about: their pictures stand before the label. */
  readonly faces?: readonly BoardMember[];
  run(): void;
};

export type BoardNotice = {
  readonly id: string;
  readonly text: string;
  /** A quieter line below the text. */
  readonly detail?: string;
  /** Whether something went wrong: then a screen reader says it at once. */
  readonly isProblem?: boolean;
  /** What the person can answer there. */
  readonly form?: VNode;
  readonly actions?: readonly BoardAction[];
};

/** The files on cards, those that are being uploaded included. */
export type BoardFiles = {
  rows(card: CardSnapshot): readonly CardFile[];
  add(cardId: string, files: readonly File[]): void;
  /**
   * Whether files can be added to the card now. An implementation that says no has told the person why. Without it, files can always be
   * added.
   */
  mayAdd?(cardId: string): Promise<boolean>;
  /** What went wrong with files of this card the last time. */
  note?(cardId: string): string | null;
  /** An element that stands below the files. */
  more?(card: CardSnapshot, mayWrite: boolean): VNode | null;
  /** Calls the listener when a row has come, gone or changed. */
  onChange(listener: () => void): () => void;
};

export type CardFile = Pick<AttachmentReference, 'id' | 'name' | 'size' | 'type'> & {
  /** The state of the file, while it is not on the card yet. */
  readonly text?: string;
  readonly hasFailed?: boolean;
  /** The bytes that have been uploaded, while the file is on its way. */
  readonly progress?: { readonly done: number; readonly total: number };
  readonly actions: readonly BoardAction[];
};
