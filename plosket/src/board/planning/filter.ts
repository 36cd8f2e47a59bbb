import type { CardSnapshot, LabelSnapshot } from '../../../../lib/board/view.ts';
import type { BoardMember } from '../../words/people.ts';
import { cardSearchText, matchesQuery } from '../../words/search.ts';

/** Which cards are shown. Within a list one match is enough, and an empty list asks for nothing. */
export type CardFilter = {
  readonly query: string;
  /** `me`, `unassigned` or public keys. */
  readonly assignees: readonly string[];
  readonly labels: readonly string[];
  readonly due: readonly string[];
};

export const NO_FILTER: CardFilter = { query: '', assignees: [], labels: [], due: [] };

/** How the cards are looked at, for as long as the board is on screen. */
export type Planning = {
  filter: CardFilter;
  /** The month of the calendar, such as "2026-01". */
  month: string;
};

/** The choices of due dates, as people read them. */
export const DUE_CHOICES = {
  none: 'No due date',
  overdue: 'Overdue',
  today: 'Today',
  upcoming: 'Upcoming',
} as const;

export type FilteredBoard = {
  /** The public key of the person who looks at the board. */
  readonly person: string;
  readonly labels: ReadonlyMap<string, LabelSnapshot>;
  readonly members: readonly BoardMember[];
  readonly today: string;
};

export const isFiltering = ({ query, assignees, labels, due }: CardFilter): boolean =>
  query !== '' || assignees.length + labels.length + due.length > 0;

export function matchesFilter(card: CardSnapshot, filter: CardFilter, board: FilteredBoard): boolean {
  const { query, assignees, labels, due } = filter;
  const matches = (choices: readonly string[], isMet: (choice: string) => boolean) =>
    choices.length === 0 || choices.some(isMet);
  return (
    matches(assignees, (who) =>
      who === 'unassigned' ? card.assignees.length === 0 : card.assignees.includes(who === 'me' ? board.person : who),
    ) &&
    matches(labels, (id) => card.labels.includes(id)) &&
    matches(due, (when) => when === dueChoice(card.dueDate, board.today)) &&
    matchesQuery(`${card.title} ${cardSearchText(card, board.labels, board.members)}`, query)
  );
}

function dueChoice(date: string | null, today: string): keyof typeof DUE_CHOICES {
  if (date === null) return 'none';
  if (date === today) return 'today';
  return date < today ? 'overdue' : 'upcoming';
}
