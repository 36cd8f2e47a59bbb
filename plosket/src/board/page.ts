import type { BoardCommand } from '../../../lib/board/commands.ts';
import type { Board } from '../../../lib/board/ports.ts';
import type { Life } from '../../../lib/flow/life.ts';
import type { DialogQueue } from '../../../lib/ui/dialog-queue.ts';
import type { Drafts } from './drafts.ts';
import type { BoardIdentity, BoardPageOptions } from './options.ts';
import type { Planning } from './planning/filter.ts';
import type { ShownBoard } from './shown-board.ts';
import type { ChosenView } from './view-choice.ts';

/** What each part of a board's screen works with, for as long as the board is on screen. */
export type BoardPage = Pick<Life, 'current' | 'signal' | 'onClose'> & {
  readonly root: HTMLElement;
  readonly board: Pick<Board, 'boardId' | 'subscribe' | 'dismissReplaced'>;
  readonly identity: BoardIdentity;
  readonly options: BoardPageOptions;
  readonly drafts: Drafts;
  readonly dialogs: DialogQueue;
  readonly choice: ChosenView;
  readonly planning: Planning;
  /** As it is now. Ask anew after each wait, and before each move: others write, too. */
  shown(): ShownBoard;
  /** For whoever shows by themselves why a change was not kept: it rejects then. */
  send(command: BoardCommand): Promise<{ readonly id?: string }>;
  /** The same, but the page shows that. Tells whether the change was kept. */
  run(command: BoardCommand): Promise<boolean>;
  /** Reads it out. */
  say(text: string): void;
  /** Opens a card, or closes the one that is open. */
  open(cardId: string | null): void;
  redraw(): void;
  /** Draws first, then puts the focus there and brings it into sight. Tells whether it is there. */
  focus(selector: string): boolean;
};

/** For what every part of the screen draws. */
export type PartProps = {
  readonly page: BoardPage;
  readonly shown: ShownBoard;
};
