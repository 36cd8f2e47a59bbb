/*
 * Asks in a sheet for a column and a position, and sends the move to the board. The choice is kept
 * as ids, not indexes, and `now` reads the board afresh for each drawing and for the submission,
 * so changes by others shift nothing that was chosen. A change on the board redraws the sheet, or
 * closes it when the card has gone. A failed or pointless move leaves the sheet open with a
 * message.
 */
import { byOrder } from '../../../../lib/board/document/order-keys.ts';
import type { BoardView } from '../../../../lib/board/view.ts';
import { openSheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import { hasDialog } from '../../appearance/shortcuts.ts';
import { cardSelector } from '../cards/tile.tsx';
import { FieldError } from '../field-error.tsx';
import type { BoardPage } from '../page.ts';
import { columnsWithout, findCard, type MoveColumn, moveDestination, positionWords } from './positions.ts';

/**
 * These stand in `place` beside the ids of cards, and both are the values of the options.
 */
const AT_TOP = 'top';
const AT_BOTTOM = 'bottom';
const DETAIL_HEADING = '#card-detail-heading';

/** The columns with all their cards, also those that a filter hides. */
const columnsOf = ({ columns, records }: BoardView): readonly MoveColumn[] => {
  const cards = Map.groupBy(
    records.filter(({ archived }) => !archived),
    ({ status }) => status,
  );
  // `filter` and `groupBy` both make new arrays, so sorting in place doesn't touch those of the
  // view.
  return columns
    .filter(({ archived }) => !archived)
    .sort(byOrder)
    .map(({ id, name }) => ({ id, name, cards: (cards.get(id) ?? []).sort(byOrder) }));
};

/** Moves a card to any column and position. What can be chosen follows the board. */
export function openMoveCardDialog(page: BoardPage, cardId: string): void {
  const { ownerDocument: document } = page.root;
  const now = () => {
    const columns = columnsOf(page.shown().view);
    const own = findCard(columns, cardId);
    const title = own && columns[own.column]?.cards[own.index]?.title;
    // The card itself is left out, so every index below counts only the other cards, as it will be
    // once the card has been taken from its old place.
    return { own, title: title || 'a card', columns: columnsWithout(columns, cardId) };
  };
  const { own: start, columns: atFirst } = now();
  if (!start || !page.shown().mayWrite || hasDialog(document)) return;
  // `start` counts in the full columns and is used on those without the card, which relies on both
  // having the same columns in the same order.
  let columnId = atFirst[start.column]?.id;
  /** The card above, or one of the ends. */
  let place = AT_BOTTOM;
  let problem = '';
  let isMoving = false;

  const sheet = openSheet(document, {
    id: 'moveCard',
    label: 'moveCardTitle',
    focus: 'input:checked',
    life: page,
    view: () => draw,
  });
  sheet.onClose(() => {
    // The tile may be gone, for instance after the card was archived. Then the heading of the
    // card's details gets the focus.
    if (page.current() && !page.focus(cardSelector(cardId))) page.focus(DETAIL_HEADING);
  });
  sheet.onClose(
    page.board.subscribe(() => {
      if (now().own) sheet.redraw();
      else sheet.close();
    }),
  );

  async function move(event: Event): Promise<void> {
    event.preventDefault();
    const { own, title, columns } = now();
    const column = columns.findIndex(({ id }) => id === columnId);
    const cards = columns[column]?.cards;
    // The button is only marked with `aria-disabled` and still submits, so a second press during
    // the move has to be stopped here.
    if (isMoving || !own || !cards) return;
    const above = cards.findIndex(({ id }) => id === place);
    // With Lights, Party and Song in the column and Party as `place`, `above` is 1 and the index
    // 2, spoken as position 3 of 4. A `place` that isn't found counts as the bottom.
    const index = place === AT_TOP ? 0 : above < 0 ? cards.length : above + 1;
    // The two indexes can be compared although one list lacks the card: putting it back at its own
    // index restores the old order.
    if (column === own.column && index === own.index) {
      problem = 'It’s already there. Choose another column or position.';
      sheet.redraw();
      return;
    }
    problem = '';
    isMoving = true;
    sheet.redraw();
    try {
      const { columnId: toColumn, before, after } = moveDestination(columns, { column, index });
      await sheet.stayOpenFor(page.send({ type: 'moveRecord', id: cardId, toColumn, before, after }));
      sheet.close();
      // Spoken from the columns read at submission, the same ones from which the destination was
      // worked out.
      page.say(`${title} moved to ${positionWords(columns, { column, index })}`);
    } catch (error) {
      console.warn('boards: a card was not moved:', error);
      // The sheet stays open after a failure, so the person can try again with the same choice.
      problem = `Could not move ${title}. Your saved position has been kept.`;
    }
    isMoving = false;
    sheet.redraw();
  }

  function draw() {
    const { title, columns } = now();
    const cards = columns.find(({ id }) => id === columnId)?.cards ?? [];
    // the card above may have left the column
    if (place !== AT_TOP && !cards.some(({ id }) => id === place)) place = AT_BOTTOM;
    return (
      <form onSubmit={move}>
        <SheetPage
          id="moveCardTitle"
          title={`Move ${title}`}
          buttons={
            <>
              <button type="button" onClick={() => sheet.close()}>
                Cancel
              </button>
              <button class="primary" type="submit" aria-disabled={isMoving}>
                Move
              </button>
            </>
          }
        >
          <fieldset>
            <legend>Column</legend>
            {columns.map(({ id, name }) => (
              <label key={id} class="choice">
                <input
                  type="radio"
                  name="column"
                  value={id}
                  checked={id === columnId}
                  onChange={() => {
                    columnId = id;
                    // The chosen place belongs to the old column, so a new column starts at its
                    // bottom.
                    place = AT_BOTTOM;
                    sheet.redraw();
                  }}
                />
                <span dir="auto">{name}</span>
              </label>
            ))}
          </fieldset>
          <label>
            Position
            <select
              value={place}
              aria-describedby="moveCardProblem"
              onChange={({ currentTarget }) => {
                place = currentTarget.value;
                sheet.redraw();
              }}
            >
              <option value={AT_TOP}>At the top</option>
              {cards.map((card) => (
                <option key={card.id} value={card.id}>
                  After {card.title || 'a card'}
                </option>
              ))}
              <option value={AT_BOTTOM}>At the bottom</option>
            </select>
          </label>
          <FieldError id="moveCardProblem" text={problem} />
        </SheetPage>
      </form>
    );
  }
}
