import { byOrder, compareTexts } from '../../../../lib/board/document/order-keys.ts';
import type { CardSnapshot } from '../../../../lib/board/view.ts';
import type { ShownList } from '../shown-board.ts';
import type { ViewChoice } from '../view-choice.ts';

/** After all dates that people choose. */
const NEVER = '9999-12-31';

let collator: Intl.Collator | null = null;

/** The cards of all lists. Those that the sort leaves equal stand as on the board. */
export function sortCards(lists: readonly ShownList[], sort: ViewChoice['sort']): readonly CardSnapshot[] {
  const cards = lists.flatMap((list) => list.cards.toSorted(byOrder));
  if (sort === 'due') return cards.sort((a, b) => compareTexts(a.dueDate ?? NEVER, b.dueDate ?? NEVER));
  if (sort === 'title') {
    collator ??= new Intl.Collator('en-GB');
    const { compare } = collator;
    return cards.sort((a, b) => compare(a.title, b.title));
  }
  return cards;
}
