/*
 * Builds the column and board-name actions of one board page, and remembers which name form is
 * open. Commands that carry a typed name go through `send`, so a rejection reaches the form that
 * called them. Moving, marking and deleting go through `run`, and a falsy result ends the action
 * with no announcement and no change of focus. Lists are read again after each wait, because the
 * board can change meanwhile.
 */
import { neighboursBeside } from './neighbours.ts';
import type { BoardPage } from './page.ts';

/** The name that is being written. */
export type Editing =
  { readonly kind: 'rename-board' | 'add-column' } | { readonly kind: 'rename-column'; readonly columnId: string };

export type ColumnActions = {
  readonly editing: Editing | null;
  edit(editing: Editing | null): void;
  /** Reject when the name is not kept. */
  renameBoard(name: string): Promise<void>;
  renameColumn(id: string, name: string): Promise<void>;
  addColumn(name: string): Promise<void>;
  moveColumn(id: string, step: 1 | -1): Promise<void>;
  setColumnDone(id: string, isDone: boolean): Promise<void>;
  deleteColumn(id: string): Promise<void>;
};

/** The fields of names, as people call them. */
export const NAME_FIELDS = {
  'rename-board': 'Board name',
  'rename-column': 'Column name',
  'add-column': 'New column name',
} as const satisfies Record<Editing['kind'], string>;

/**
 * An empty `selector` leaves only a trailing space, which CSS ignores, so the column element
 * itself matches.
 */
export const inColumn = (columnId: string, selector: string): string =>
  `[data-column-id="${CSS.escape(columnId)}"] ${selector}`;

const OPTIONS = '.column-more';

export function createColumnActions(page: BoardPage): ColumnActions {
  const { board, drafts, send, run, say, focus } = page;
  let editing = unfinished();

  /** A name that was being written when the board was last on screen. */
  function unfinished(): Editing | null {
    // Only the last draft of this board counts. If its field is not one of the names, no form
    // opens, even when an earlier draft was a name.
    const draft = drafts.all().findLast(({ boardId }) => boardId === board.boardId);
    const kinds = Object.keys(NAME_FIELDS) as Editing['kind'][];
    const kind = kinds.find((each) => NAME_FIELDS[each] === draft?.field);
    if (kind !== 'rename-column') return kind ? { kind } : null;
    // A rename without a column id has no column to stand in, so it is dropped.
    return draft?.columnId ? { kind, columnId: draft.columnId } : null;
  }

  const focusOptions = (id: string) => focus(inColumn(id, OPTIONS));
  const columns = () => page.shown().lists;
  const nameOf = (id: string) => columns().find((column) => column.id === id)?.name ?? '';

  // Closing a form sends the focus back to what belongs to it, so the old value is kept before it
  // is overwritten.
  function edit(next: Editing | null): void {
    const before = editing;
    editing = next;
    if (next) {
      focus('.name-form input');
      page.root.querySelector<HTMLInputElement>('.name-form input')?.select();
    } else if (before?.kind === 'rename-column') focusOptions(before.columnId);
    else focus(before?.kind === 'add-column' ? '.add-column' : '.board-title-button');
  }

  return {
    get editing() {
      return editing;
    },
    edit,
    async renameBoard(name) {
      await send({ type: 'setName', name });
      edit(null);
    },
    async renameColumn(id, name) {
      await send({ type: 'renameColumn', id, name });
      // Reached only when `send` resolves. After a rejection the form stays open and keeps its
      // text.
      edit(null);
    },
    async addColumn(name) {
      const { id } = await send({ type: 'addColumn', name });
      // Set directly, since `edit(null)` would focus the add button. The focus belongs in the new
      // column's card field.
      editing = null;
      say(`Added column ${name}.`);
      if (id) focus(inColumn(id, '.quick-add-form input'));
    },
    async moveColumn(id, step) {
      const place = neighboursBeside(columns(), id, step);
      if (!place || !(await run({ type: 'reorderColumn', id, ...place }))) return;
      const now = columns();
      const index = now.findIndex((column) => column.id === id) + 1;
      say(`${nameOf(id)} moved ${step < 0 ? 'left' : 'right'}. Column ${index} of ${now.length}.`);
      focusOptions(id);
    },
    async setColumnDone(id, isDone) {
      if (!(await run({ type: 'setColumnDone', id, isDone }))) return;
      say(`Cards in ${nameOf(id)} ${isDone ? 'count' : 'don’t count'} as done.`);
      focusOptions(id);
    },
    async deleteColumn(id) {
      // Kept from before the deletion, to find a neighbour for the focus afterwards.
      const before = columns();
      const index = before.findIndex((column) => column.id === id);
      const column = before[index];
      // An unknown id gives index -1 and so no column. The last remaining column is never deleted.
      if (!column || before.length < 2) return;
      const { name } = column;
      // counts cards that a filter hides, too
      const countCards = () =>
        page.shown().view.records.filter(({ status, archived }) => status === id && !archived).length;
      const isMeant = await page.dialogs.confirmInRoom(page, {
        title: `Delete ${name}?`,
        message: whereCardsGo(countCards()),
        confirmLabel: 'Delete column',
        cancelLabel: 'Keep column',
        danger: true,
      });
      if (!isMeant) return;
      // others may have brought cards there meanwhile
      const cards = countCards();
      // The count has to come first, because `countCards` leaves out archived cards.
      if (!(await run({ type: 'archiveColumnWithCards', id }))) return;
      say([`Deleted ${name}.`, ...(cards > 0 ? [`${cardsOf(cards)} in Archived cards.`] : [])].join(' '));
      // The left neighbour is preferred. For index 0, `before[-1]` is undefined, so the focus goes
      // to the column at index 1.
      const next = before[index - 1] ?? before[index + 1];
      if (next) focusOptions(next.id);
    },
  };
}

const cardsOf = (count: number) => (count === 1 ? 'Its card is' : `Its ${count} cards are`);

function whereCardsGo(count: number): string {
  if (count === 0) return '';
  if (count === 1) return 'Its card goes to Archived cards. You can restore it from there.';
  return `Its ${count} cards go to Archived cards. You can restore them from there.`;
}
