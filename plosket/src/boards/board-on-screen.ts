import type { BoardSession } from '../../../lib/board/ports.ts';
import type { ServedBoard } from '../../../lib/board/serve-board.ts';
import type { BoardView } from '../../../lib/board/view.ts';
import { createLife, type Life } from '../../../lib/flow/life.ts';
import type { MenuItem } from '../../../lib/ui/menu.tsx';
import type { BoardPageOptions } from '../board/options.ts';
import type { BoardHere } from './board-here.ts';
import type { PersonBoards } from './person-boards.ts';

/** A board while the person looks at it. */
export type BoardOnScreen = Pick<Life, 'current' | 'signal' | 'onClose'> & {
  readonly boards: PersonBoards;
  readonly boardId: string;
  /**
   * The open board. It stays open when the person looks at something else. Its session goes when another window takes the board, and may
   * come back.
   */
  readonly here: BoardHere;
  /** Null until the board has been read. */
  readonly view: BoardView | null;
  /** The board's present name, or "Untitled board". */
  readonly name: string;
  /** Opens the dialog on the relays and file servers of the board, to add one. */
  openPlaces(what?: 'relay' | 'server'): void;
  /** Draws the parts' additions to the screen anew. */
  redraw(): void;
};

/** The additions of one subject to the screen of a board: its buttons, notices and files. */
export type BoardPart = Pick<
  BoardPageOptions,
  | 'actions'
  | 'notices'
  | 'statusNote'
  | 'statusActions'
  | 'statusChip'
  | 'syncStorage'
  | 'members'
  | 'files'
  | 'discuss'
  | 'findFalseNames'
  | 'agents'
  | 'cardItems'
> & {
  /** Items for the menu "More board actions". An item that ends something stands last. */
  more?(view: BoardView): readonly MenuItem[];
};

/** A board on which this window writes, and for which it sends and receives. */
export type ServedHere = { readonly session: BoardSession; readonly served: ServedBoard };

export const servedHere = ({ here: { session, served } }: Pick<BoardOnScreen, 'here'>): ServedHere | null =>
  session && served ? { session, served } : null;

/** Runs `begin` each time that this window starts to serve the board. The life that it gets ends when another window takes over. */
export function whileServed(board: BoardOnScreen, begin: (own: ServedHere, life: Life) => void): void {
  let serving: ServedBoard | null = null;
  let life: Life | null = null;

  function look(): void {
    const own = servedHere(board);
    if ((own?.served ?? null) === serving) return;
    serving = own?.served ?? null;
    void life?.close();
    life = own && createLife();
    if (own && life) begin(own, life);
  }

  board.onClose(board.here.onChange(look));
  board.onClose(() => life?.close());
  look();
}
