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
  /** Gives the board as it is now. To be asked again after each wait, and before each move: other members write, too. */
  shown(): ShownBoard;
  /**
   * Sends a command. Rejects when the change was not kept: the caller shows why. Unless it is news, the card's history says
   * nothing of it.
   */
  send(command: BoardCommand, isNews?: boolean): Promise<{ readonly id?: string }>;
  /** Sends a command, and has the page show why the change was not kept. Gives whether it was. */
  run(command: BoardCommand): Promise<boolean>;
  /** Has a screen reader say the text. */
  say(text: string): void;
  /** Opens a card, or closes the one that is open. */
  open(cardId: string | null): void;
  redraw(): void;
  /** Draws, then focuses the first element that the selector finds, and brings it into sight. Gives whether there is one. */
  focus(selector: string): boolean;
};

/** The properties of every part that the screen draws. */
export type PartProps = {
  readonly page: BoardPage;
  readonly shown: ShownBoard;
};
