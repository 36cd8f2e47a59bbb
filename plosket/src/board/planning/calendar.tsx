/*
 * Shows the cards of the board by due date: as a month grid, as an agenda of the days that have
 * cards, and as a foldable list of those without a date. The cards are sorted once and then
 * grouped by date, so each day keeps the chosen order. The month is read from page.planning and
 * not from state of the component, and the buttons change it there through show.
 */
import { useState } from 'preact/hooks';
import type { CardSnapshot } from '../../../../lib/board/view.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { formatDueDate } from '../../words/dates.ts';
import type { PartProps } from '../page.ts';
import { CardButton, type CardState } from './card-button.tsx';
import { monthDays, shiftMonth, WEEKDAYS } from './month.ts';
import { sortCards } from './sort.ts';

/** More of them would take the room of the month: they begin folded. */
const MOST_UNDATED = 12;

export function CardsCalendar({ page, shown }: PartProps) {
  const { lists, labels, today } = shown;
  const { month } = page.planning;
  // Sorting has to come before the grouping, which keeps the order it is given.
  const cards = sortCards(lists, page.choice.now.sort);
  const byDate = Map.groupBy(cards, ({ dueDate }) => dueDate);
  const undated = byDate.get(null) ?? [];
  // the person may have it otherwise, and others add cards meanwhile
  const [beginsOpen] = useState(undated.length <= MOST_UNDATED);
  // Days without cards get an empty list, so that the grid still draws them. A card due in another
  // month is in neither grid nor agenda.
  const days = monthDays(month).map((day) => ({ ...day, cards: byDate.get(day.date) ?? [] }));
  // The agenda leaves out empty days, unlike the grid.
  const busyDays = days.filter((day) => day.cards.length > 0);
  // Finished is a matter of the column: a card counts as done when its status is the id of a list
  // with isDone.
  const finished = new Set(lists.filter(({ isDone }) => isDone).map(({ id }) => id));

  // Done goes before overdue, so a finished card is not called late. Dates such as "2026-12-29"
  // and "2026-12-30" compare correctly as text, and a card due today is not overdue yet.
  function stateOf({ status, dueDate }: CardSnapshot): CardState | undefined {
    if (finished.has(status)) return 'done';
    return dueDate !== null && dueDate < today ? 'overdue' : undefined;
  }

  // Only the grid asks for papers; the agenda and the undated cards have dots.
  const buttonFor = (card: CardSnapshot, isPaper = false) => (
    <CardButton key={card.id} page={page} card={card} labels={labels} isPaper={isPaper} state={stateOf(card)} />
  );

  // The focus goes to the heading, which names the month now shown.
  function show(next: string): void {
    page.planning.month = next;
    page.focus('#board-month');
  }

  return (
    <section class="cards-calendar" aria-label="Cards calendar">
      <div class="month-head">
        <h2 id="board-month" tabIndex={-1}>
          {formatDueDate(`${month}-01`, { month: 'long', year: 'numeric' })}
        </h2>
        <button
          class="icon-button"
          type="button"
          aria-label="Previous month"
          title="Previous month"
          onClick={() => show(shiftMonth(month, -1))}
        >
          <Icon name="back" />
        </button>
        <button
          class="icon-button"
          type="button"
          aria-label="Next month"
          title="Next month"
          onClick={() => show(shiftMonth(month, 1))}
        >
          <Icon name="chevron" />
        </button>
        <button type="button" onClick={() => show(today.slice(0, 7))}>
          This month
        </button>
      </div>
      <section class="month" aria-labelledby="board-month">
        {WEEKDAYS.map((name) => (
          <h3 key={name}>{name}</h3>
        ))}
        {days.map(({ date, weekday, cards: due }) => (
          <div key={date} class="day" style={{ gridColumnStart: weekday + 1 }}>
            <time dateTime={date} aria-current={date === today ? 'date' : undefined}>
              {Number(date.slice(-2))}
            </time>
            {due.map((card) => buttonFor(card, true))}
          </div>
        ))}
      </section>
      <section class="agenda" aria-label="Monthly agenda">
        {busyDays.map(({ date, cards: due }) => (
          <div key={date}>
            <h3>{formatDueDate(date, { weekday: 'long', day: 'numeric', month: 'long' })}</h3>
            {due.map((card) => buttonFor(card))}
          </div>
        ))}
        {busyDays.length === 0 && <p class="hint">No cards due this month.</p>}
      </section>
      <section class="no-date" aria-labelledby="board-no-date">
        <details open={beginsOpen}>
          <summary>
            <h3 id="board-no-date">No due date ({undated.length})</h3>
            <Icon name="chevron" />
          </summary>
          <div class="undated">{undated.map((card) => buttonFor(card))}</div>
        </details>
      </section>
    </section>
  );
}
