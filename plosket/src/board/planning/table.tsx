/*
 * Draws the cards of all lists as one table that can be sorted. The sort is read from the page's
 * choice at each drawing, so a new choice is stored first and then the page is asked to redraw.
 * The sorted cards are cut into groups, and each group decides for itself whether it draws rows or
 * an empty place. What is decided here is which groups have to be drawn even when out of sight.
 */
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import type { PartProps } from '../page.ts';
import { CARD_SORTS, type ViewChoice } from '../view-choice.ts';
import { sortCards } from './sort.ts';
import { CardRows, ROWS_AT_A_TIME } from './table-rows.tsx';

const SORT_NAMES: Readonly<Record<ViewChoice['sort'], string>> = {
  board: 'Board order',
  title: 'Title',
  due: 'Due date',
};

/**
 * In the order of the cells that a card's row draws, since a heading and its cells are matched by
 * position alone.
 */
const HEADINGS = ['Title', 'Status', 'Assigned to', 'Labels', 'Due date', 'Checklist'] as const;

export function CardsTable({ page, shown }: PartProps) {
  const { lists, openCardId } = shown;
  const { sort } = page.choice.now;
  const cards = sortCards(lists, sort);
  const isLong = cards.length > ROWS_AT_A_TIME;
  // Read while the old rows still stand in the document, so that the group that holds this card
  // after the sort is drawn and the focus has a row to stay on. It is undefined when the focus is
  // elsewhere, and then equals no card's id.
  const focused = page.root.ownerDocument.activeElement?.closest<HTMLElement>('[data-card-id]')?.dataset.cardId;
  const area = useRef<HTMLElement>(null);
  // the last cards are drawn before they are scrolled to: until then, their height is a guess
  const [isGoingToEnd, goToEnd] = useState(false);
  // The End key takes two drawings. The first, with isGoingToEnd set, draws the last groups, so
  // scrollHeight counts their real rows by the time this effect scrolls. Then the flag is cleared,
  // or a second press of End would change nothing and not scroll.
  useLayoutEffect(() => {
    if (isGoingToEnd) area.current?.scrollTo({ top: area.current.scrollHeight });
    goToEnd(false);
  }, [isGoingToEnd]);
  // 95 cards make groups that start at 0, 40 and 80, the last with 15 rows. On the way to the end,
  // those with first + 80 >= 95 are wanted: the groups at 40 and 80. No cards make no groups.
  const groups = Array.from({ length: Math.ceil(cards.length / ROWS_AT_A_TIME) }, (_, place) => {
    const first = place * ROWS_AT_A_TIME;
    return { first, rows: cards.slice(first, first + ROWS_AT_A_TIME) };
  });

  return (
    <section class="cards-table" aria-label="Cards table">
      <label class="cards-sort">
        Sort cards
        <select
          value={sort}
          onChange={({ currentTarget }) => {
            page.choice.choose({ sort: currentTarget.value as ViewChoice['sort'] });
            page.redraw();
          }}
        >
          {CARD_SORTS.map((each) => (
            <option key={each} value={each}>
              {SORT_NAMES[each]}
            </option>
          ))}
        </select>
      </label>
      <section
        ref={area}
        class="cards-scroll"
        aria-label="Scroll cards table"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: arrow keys scroll it
        tabIndex={0}
        onKeyDown={(event) => {
          if (event.key !== 'End') return;
          // The browser's own jump would aim at a height that is partly guessed.
          event.preventDefault();
          goToEnd(true);
        }}
      >
        <table class={isLong ? 'is-long' : undefined} aria-rowcount={cards.length + 1}>
          <caption>
            {cards.length} {cards.length === 1 ? 'card' : 'cards'}. Open a card to edit its fields.
          </caption>
          <thead>
            <tr aria-rowindex={1}>
              {HEADINGS.map((heading) => (
                <th key={heading} scope="col">
                  {heading}
                </th>
              ))}
            </tr>
          </thead>
          {groups.map(({ first, rows }) => (
            <CardRows
              key={first}
              page={page}
              shown={shown}
              cards={rows}
              first={first}
              // the focus comes back to a card that closes, and stays on one that moves
              isWanted={
                first === 0 ||
                (isGoingToEnd && first + 2 * ROWS_AT_A_TIME >= cards.length) ||
                rows.some(({ id }) => id === openCardId || id === focused)
              }
            />
          ))}
        </table>
      </section>
    </section>
  );
}
