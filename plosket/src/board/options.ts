import type { VNode } from 'preact';
import type { AttachmentReference, BoardView, CardSnapshot } from '../../../lib/board/view.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import type { TextSizeSetting } from '../../../lib/ui/kept-text-size.ts';
import type { MenuItem, MenuSections } from '../../../lib/ui/menu.tsx';
import type { ThemeSetting } from '../appearance/theme.ts';
import type { BoardMember } from '../words/people.ts';
import type { Drafts } from './drafts.ts';
import type { PaletteInput } from './palette.tsx';
import type { KeptView } from './view-choice.ts';

/** Who works on the board. */
export type BoardIdentity = { readonly personPubkey: string };

/** What a board's screen gets from whoever shows it. What is left out is not offered there. */
export type BoardPageOptions = {
  readonly clock: Clock;
  /** One for the page: words outlast the screen on which somebody typed them. */
  readonly drafts: Drafts;
  /** How the person looks at this board. Without it, that lasts as long as the screen. */
  readonly keptView?: KeptView;
  /** Whoever may be on the board. The board itself adds those that its cards name. */
  members?(): readonly BoardMember[];
  /** The person's other boards, for the search. */
  readonly otherBoards?: OtherBoards;
  /** Of the whole page. */
  readonly textSize?: TextSizeSetting;
  readonly theme?: ThemeSetting;
  /** Back to all boards. */
  readonly leave?: () => void;
  /** Buttons in the header. */
  actions?(view: BoardView): readonly BoardAction[];
  /** Further down in the menu "More board actions". */
  more?(view: BoardView): MenuSections;
  /** Beside how the board is saved. */
  statusNote?(view: BoardView): string | null;
  /** After that. */
  statusChip?(view: BoardView): VNode | null;
  /** What must be said about the board, above its lists. */
  notices?(view: BoardView): readonly BoardNotice[];
  /** What is told here has changed. */
  onChange?(listener: () => void): () => void;
  readonly files?: BoardFiles;
  copyLink?(cardId: string): Promise<'copied' | 'failed'>;
  discuss?(cardId: string): void;
  readonly agents?: { readonly label?: string; open(cardId: string): void };
  /** Further actions of a card. */
  cardItems?(cardId: string): readonly MenuItem[];
  /** Where an export goes. Without it, the page downloads that. */
  save?(file: Blob, name: string): unknown;
  /** The board stands beside a room's chat. */
  readonly roomBoard?: boolean;
};

export type OtherBoards = Required<Pick<PaletteInput, 'cards' | 'boards' | 'onChange'>> & {
  /** Begins to read what has changed since the last time. */
  refresh(): void;
};

export type BoardAction = {
  readonly label: string;
  /** What is read out, where the label alone says too little. */
  readonly name?: string;
  readonly isMain?: boolean;
  readonly isDanger?: boolean;
  /** Of whom it is about: their rounds stand before the label. */
  readonly faces?: readonly BoardMember[];
  run(): void;
};

export type BoardNotice = {
  readonly id: string;
  readonly text: string;
  /** A quieter line below it. */
  readonly detail?: string;
  /** Something went wrong: it is read out at once. */
  readonly isProblem?: boolean;
  readonly actions?: readonly BoardAction[];
};

/** The files on cards, those under way included. */
export type BoardFiles = {
  rows(card: CardSnapshot): readonly CardFile[];
  add(cardId: string, files: readonly File[]): void;
  /** Whether files can be added there now. Whoever says no has told why. Without it, they always can. */
  mayAdd?(cardId: string): Promise<boolean>;
  /** What went wrong there the last time. */
  note?(cardId: string): string | null;
  /** Stands below them. */
  more?(card: CardSnapshot, mayWrite: boolean): VNode | null;
  /** A row has come, gone or changed. */
  onChange(listener: () => void): () => void;
};

export type CardFile = Pick<AttachmentReference, 'id' | 'name' | 'size' | 'type'> & {
  /** How it stands, while it is not on the card yet. */
  readonly text?: string;
  readonly hasFailed?: boolean;
  /** In bytes, while it is on its way. */
  readonly progress?: { readonly done: number; readonly total: number };
  readonly actions: readonly BoardAction[];
};
