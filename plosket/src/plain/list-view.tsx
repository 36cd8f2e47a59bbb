/*
 * Draws the list of boards with the ways to get more: making one, opening a link, looking on other
 * devices and importing a file. It holds no state of its own; what it shows comes in as props, and
 * each action calls back to the page, which draws it again. While a task runs, its text stands in
 * the status line and the ways to start another from here are disabled. Boards already on this
 * device can still be opened then.
 */
import { Icon } from '../../../lib/ui/icons.tsx';
import type { FoundBoard } from '../boards/found-boards.ts';
import { type OwnBoard, UNTITLED } from '../boards/own-boards.ts';
import { AskedBoards, type AskedBoardsProps } from './asked-boards.tsx';

/**
 * The props for asked boards are part of these, because the whole object is passed on to that
 * section.
 */
export type ListProps = AskedBoardsProps & {
  readonly boards: readonly OwnBoard[];
  /** Those that the person has on other devices. Null until they have looked. */
  readonly found: readonly FoundBoard[] | null;
  /** What is being done, which takes its time. */
  readonly doing: string | null;
  /**
   * Shown as an alert below the status line; null or empty text shows nothing.
   */
  readonly problem: string | null;
  /** Stands in the field for it. */
  readonly link: string;
  open(boardId: string): void;
  make(name: string): void;
  enter(link: string): void;
  find(): void;
  openFound(board: FoundBoard): void;
  /** From a file. */
  importBoard(): void;
};

/** The boards that somebody has on this device, and the ways to more. */
export function BoardList(props: ListProps) {
  const { boards, found, doing, problem, link, open, make, enter, find, openFound, importBoard } = props;
  // A task counts as running whenever there is a text for it, so null is the only idle value.
  const isBusy = doing !== null;
  return (
    <div class="board-list">
      <h1 tabIndex={-1}>Boards</h1>
      {boards.length > 0 ? (
        <ul class="rows">
          {boards.map(({ boardId, name }) => (
            <BoardRow key={boardId} name={name} open={() => open(boardId)} />
          ))}
        </ul>
      ) : (
        <p class="hint">No boards on this device yet. Make one, or open the link that somebody has sent you.</p>
      )}
      <AskedBoards {...props} />
      <OneField label="Name of the new board" button="Make a board" isMain isBusy={isBusy} done={make} />
      <OneField label="Link to a board" button="Open link" text={link} isBusy={isBusy} done={enter} />
      {found && (
        <section aria-labelledby="found-boards">
          <h2 id="found-boards" tabIndex={-1}>
            On your other devices
          </h2>
          {found.length > 0 ? (
            <ul class="rows">
              {found.map((board) => (
                <BoardRow key={board.boardId} name={board.name} disabled={isBusy} open={() => openFound(board)} />
              ))}
            </ul>
          ) : (
            <p class="hint">There are no other boards in your list.</p>
          )}
        </section>
      )}
      <div class="board-list-ways">
        <button type="button" disabled={isBusy} onClick={find}>
          Find your boards
        </button>
        <button type="button" disabled={isBusy} onClick={importBoard}>
          Import…
        </button>
      </div>
      <p class="hint" role="status">
        {doing}
      </p>
      {problem && (
        <p class="error" role="alert">
          {problem}
        </p>
      )}
    </div>
  );
}

/**
 * The name may be missing or empty; the row then says that the board is untitled.
 */
type BoardRowProps = { readonly name: string | undefined; readonly disabled?: boolean; open(): void };

/**
 * Serves for boards here and for found ones. Only the latter pass disabled, so rows of this device
 * stay usable during a task.
 */
const BoardRow = ({ name, disabled, open }: BoardRowProps) => (
  <li>
    <button class="row" type="button" disabled={disabled} onClick={open}>
      <span class="row-icon">
        <Icon name="board" />
      </span>
      <span class="row-title" dir="auto">
        {name || UNTITLED}
      </span>
    </button>
  </li>
);

type OneFieldProps = {
  readonly label: string;
  readonly button: string;
  readonly text?: string;
  readonly isMain?: boolean;
  readonly isBusy: boolean;
  done(text: string): void;
};

/**
 * A form with one text field that keeps its own text between redraws. The field is keyed by its
 * given text: when that goes from empty to a kept link, a new input with the link replaces the old
 * one. While it stays the same, a redraw leaves what somebody is typing alone.
 */
const OneField = ({ label, button, text = '', isMain, isBusy, done }: OneFieldProps) => (
  <form
    class="field"
    onSubmit={(event) => {
      // Without this the browser would send the form and load the page anew.
      event.preventDefault();
      const written = new FormData(event.currentTarget).get('text');
      // The required attribute lets a text of blanks pass, so it is trimmed and checked here. A
      // submit during a task is dropped.
      if (typeof written === 'string' && written.trim() && !isBusy) done(written.trim());
    }}
  >
    <label>
      <span class="label">{label}</span>
      <input key={text} name="text" defaultValue={text} autocomplete="off" required />
    </label>
    <button class={isMain ? 'primary' : undefined} type="submit" disabled={isBusy}>
      {button}
    </button>
  </form>
);
