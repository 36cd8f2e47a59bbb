import { Icon } from '../../../../lib/ui/icons.tsx';
import type { MenuItem } from '../../../../lib/ui/menu.tsx';
import type { BoardPage, PartProps } from '../page.ts';
import { BOARD_VIEWS, type ViewChoice } from '../view-choice.ts';
import { CardsCalendar } from './calendar.tsx';
import { isFiltering, NO_FILTER } from './filter.ts';
import { filterCards, openFilter } from './filter-dialog.tsx';
import { CardsTable } from './table.tsx';

const VIEW_NAMES: Readonly<Record<ViewChoice['view'], string>> = {
  board: 'Board',
  table: 'Table',
  calendar: 'Calendar',
};

/** The bar that tells and changes which view and which cards are shown. */
export const PlanningTools = ({ page }: { readonly page: BoardPage }) => (
  <>
    <div class="segments board-views">
      {BOARD_VIEWS.map((view) => (
        <button
          key={view}
          type="button"
          aria-label={`${VIEW_NAMES[view]} view`}
          aria-pressed={page.choice.now.view === view}
          onClick={() => chooseView(page, view)}
        >
          {VIEW_NAMES[view]}
        </button>
      ))}
    </div>
    <button
      class="icon-button board-filter"
      type="button"
      aria-label="Filter cards"
      title="Filter cards"
      onClick={() => openFilter(page)}
    >
      <Icon name="filter" />
    </button>
  </>
);

/** The items of the view and filter for a menu, where the bar has no room for them. */
export const planningItems = (page: BoardPage): readonly MenuItem[] => [
  { label: 'Filter cards', run: () => openFilter(page) },
  ...BOARD_VIEWS.map((view) => ({
    label: `${VIEW_NAMES[view]} view`,
    checked: page.choice.now.view === view,
    run: () => chooseView(page, view),
  })),
];

function chooseView(page: BoardPage, view: ViewChoice['view']): void {
  page.choice.choose({ view });
  page.redraw();
}

/** Says that not all cards are there, and how to get them back. */
export function FilterLine({ page, shown }: PartProps) {
  if (!isFiltering(page.planning.filter)) return null;
  const count = shown.lists.reduce((sum, { cards }) => sum + cards.length, 0);
  return (
    <div class="board-line">
      <span role="status">
        {count} matching {count === 1 ? 'card' : 'cards'}
      </span>
      <button type="button" onClick={() => filterCards(page, NO_FILTER)}>
        Clear filters
      </button>
    </div>
  );
}

/** The cards of all columns, in place of these. */
export const PlanningView = ({ page, shown }: PartProps) =>
  page.choice.now.view === 'table' ? (
    <CardsTable page={page} shown={shown} />
  ) : (
    <CardsCalendar page={page} shown={shown} />
  );
