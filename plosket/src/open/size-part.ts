import type { BoardView } from '../../../lib/board/view.ts';
import { type BoardOnScreen, type BoardPart, servedHere } from '../boards/board-on-screen.ts';
import { startOf } from '../words/start-of.ts';

const MOST_NAMED = 3;
const LONGEST_TITLE = 40;

/** Tells the keeper that the board is too large for newcomers, and which cards fill it. */
export function sizePart(board: BoardOnScreen): BoardPart {
  const isTooLarge = () => {
    const served = servedHere(board)?.served;
    return Boolean(served?.kept) && served?.standing.now.isTooLarge === true;
  };
  const actions = [{ label: 'File servers', run: () => board.openPlaces('server') }];
  // the board is drawn more often than its cards change
  let known: { readonly records: BoardView['records']; readonly text: string } | null = null;

  return {
    notices(view) {
      if (!isTooLarge()) return [];
      const { records } = view;
      if (known?.records !== records) known = { records, text: tooLargeText(records) };
      return [{ id: 'too-large', text: known.text, actions }];
    },
  };
}

/** The cards are named from the largest down. */
export function tooLargeText(records: BoardView['records']): string {
  const names = records
    .map((card) => ({ card, size: JSON.stringify(card).length }))
    .sort((a, b) => b.size - a.size)
    .slice(0, MOST_NAMED)
    .map(({ card }) => `“${startOf(card.title, LONGEST_TITLE)}”`);
  return (
    'This board is too large for new people to join. It can be larger with a file server. ' +
    `These cards fill it most: ${names.join(', ')}. Shorten their texts, also on archived ones.`
  );
}
