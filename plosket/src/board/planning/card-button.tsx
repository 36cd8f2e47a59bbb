import { cardPaper } from '../../../../lib/board/document/papers.ts';
import type { CardSnapshot } from '../../../../lib/board/view.ts';
import { startOf } from '../../words/start-of.ts';
import type { BoardPage } from '../page.ts';
import type { ShownBoard } from '../shown-board.ts';

/** A card in a column of finished cards, or one whose date is over. */
export type CardState = 'done' | 'overdue';

const STATE_NAMES: Readonly<Record<CardState, string>> = { done: 'Done', overdue: 'Overdue' };

type CardButtonProps = {
  readonly page: BoardPage;
  readonly card: CardSnapshot;
  readonly labels: ShownBoard['labels'];
  /** Whether the card lies there as a paper. Otherwise a dot has its colour. */
  readonly isPaper?: boolean;
  readonly state?: CardState | undefined;
};

/** Opens the card that it names. */
export function CardButton({ page, card, labels, isPaper = false, state }: CardButtonProps) {
  const { id, title } = card;
  const paper = cardPaper(card, labels);
  const hasPaper = isPaper && state !== 'done';
  return (
    <button
      class={['card-link', hasPaper && 'paper', state && `is-${state}`].filter(Boolean).join(' ')}
      type="button"
      data-card-id={id}
      data-paper={hasPaper ? paper : undefined}
      aria-description={state && STATE_NAMES[state]}
      onClick={() => page.open(id)}
    >
      {!isPaper && <span class="dot paper" data-paper={paper} />}
      <span class="card-link-title" dir="auto" title={title}>
        {startOf(title)}
      </span>
    </button>
  );
}
