import { cardPaper } from '../../../lib/board/document/papers.ts';
import { showShortcuts } from '../appearance/page-keys.ts';
import { cardSearchText } from '../words/search.ts';
import { archiveCard } from './archive/archive-card.ts';
import { openArchivedCards } from './archive/archived-sheet.tsx';
import { toggleOwnPlace } from './board-keys.ts';
import { inColumn } from './list-actions.ts';
import { openMoveCardDialog } from './moving/move-dialog.tsx';
import { openCardAt } from './open-at.ts';
import type { BoardPage } from './page.ts';
import { openCommandPalette, type PaletteItem } from './palette.tsx';

/** Searches this board, and what can be done on it with the card or column that has the focus. */
export function openBoardPalette(page: BoardPage): void {
  const { ownerDocument: document } = page.root;
  const { boardId } = page.board;
  const { activeElement: focused } = document;
  const { openCardId, lists: listsThen } = page.shown();
  const cardId = openCardId ?? focused?.closest<HTMLElement>('[data-card-id]')?.dataset.cardId;
  const columnId = focused?.closest<HTMLElement>('[data-column-id]')?.dataset.columnId ?? listsThen[0]?.id;

  const columnHere = () => {
    const { lists, mayWrite } = page.shown();
    return mayWrite ? lists.find(({ id }) => id === columnId) : undefined;
  };

  const { otherBoards, syncStorage, places } = page.options;

  function cardsHere(): readonly PaletteItem[] {
    const { view, labels, members } = page.shown();
    const columns = new Map(view.columns.filter(({ archived }) => !archived).map(({ id, name }) => [id, name]));
    return view.records
      .filter(({ archived, status }) => !archived && columns.has(status))
      .map((card) => ({
        id: card.id,
        title: card.title,
        context: `${view.name} · ${columns.get(card.status)}`,
        searchText: cardSearchText(card, labels, members),
        paper: cardPaper(card, labels),
        run: () => page.open(card.id),
      }));
  }

  function writeNewCard(column: string): void {
    page.open(null);
    // only the view with columns has a line for a new card
    page.choice.choose({ view: 'board' });
    page.focus(inColumn(column, '.quick-add-form input'));
  }

  function actions(): readonly PaletteItem[] {
    const { view, mayWrite } = page.shown();
    const column = columnHere();
    const card = view.records.find(({ id, archived }) => id === cardId && !archived);
    const all: (readonly [title: string, run: () => void])[] = [];
    if (column) all.push([`New card in ${column.name}`, () => writeNewCard(column.id)]);
    if (!view.ended) for (const { label, run } of page.options.actions?.(view) ?? []) all.push([label, run]);
    if (mayWrite && card) {
      all.push(
        ['Move card to…', () => openMoveCardDialog(page, card.id)],
        ['Assign to me', () => void toggleOwnPlace(page, card.id)],
        ['Set due date', () => openCardAt(page, card.id, 'due')],
        ['Archive card', () => void archiveCard(page, card.id)],
      );
    }
    all.push(['Show archived cards', () => openArchivedCards(page)]);
    if (syncStorage && !view.ended) all.push(['Sync and storage', syncStorage]);
    all.push(['Keyboard shortcuts', () => showShortcuts(document)]);
    return [...all.map(([title, run]) => ({ id: title, title, run })), ...(places?.() ?? [])];
  }

  async function addCard(status: string, title: string): Promise<void> {
    const id = crypto.randomUUID();
    if (await page.run({ type: 'createRecord', input: { id, status, title } })) page.open(id);
  }

  otherBoards?.refresh();
  openCommandPalette(document, {
    cards: () => [...cardsHere(), ...(otherBoards?.cards() ?? []).filter(({ id }) => !id.startsWith(`${boardId}/`))],
    ...(otherBoards && { boards: otherBoards.boards, onChange: otherBoards.onChange }),
    actions,
    life: page,
    add(query) {
      const column = columnHere();
      const title = `Add “${query}” as a card in ${column?.name}`;
      return column ? { id: 'add', title, run: () => void addCard(column.id, query) } : null;
    },
  });
}
