import { Icon } from '../../../../lib/ui/icons.tsx';
import { formatDueDate } from '../../words/dates.ts';
import type { PartProps } from '../page.ts';
import { CardButton } from './card-button.tsx';
import { monthDays, shiftMonth, WEEKDAYS } from './month.ts';
import { sortCards } from './sort.ts';

export function CardsCalendar({ page, shown }: PartProps) {
  const { lists, labels, today } = shown;
  const { month } = page.planning;
  const cards = sortCards(lists, page.choice.now.sort);
  const byDate = Map.groupBy(cards, ({ dueDate }) => dueDate);
  const undated = byDate.get(null) ?? [];
  const days = monthDays(month).map((day) => ({ ...day, cards: byDate.get(day.date) ?? [] }));
  const busyDays = days.filter((day) => day.cards.length > 0);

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
            {due.map((card) => (
              <CardButton key={card.id} page={page} card={card} labels={labels} isPaper />
            ))}
          </div>
        ))}
      </section>
      <section class="agenda" aria-label="Monthly agenda">
        {busyDays.map(({ date, cards: due }) => (
          <div key={date}>
            <h3>{formatDueDate(date, { weekday: 'long', day: 'numeric', month: 'long' })}</h3>
            {due.map((card) => (
              <CardButton key={card.id} page={page} card={card} labels={labels} />
            ))}
          </div>
        ))}
        {busyDays.length === 0 && <p class="hint">No cards due this month.</p>}
      </section>
      <section class="no-date" aria-labelledby="board-no-date">
        <h3 id="board-no-date">No due date ({undated.length})</h3>
        {undated.map((card) => (
          <CardButton key={card.id} page={page} card={card} labels={labels} />
        ))}
      </section>
    </section>
  );
}
