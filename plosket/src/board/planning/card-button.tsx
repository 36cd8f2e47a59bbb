import { cardPaper } from '../../../../lib/board/document/papers.ts';
import type { CardSnapshot } from '../../../../lib/board/view.ts';
import { startOf } from '../../words/start-of.ts';
import type { BoardPage } from '../page.ts';
import type { ShownBoard } from '../shown-board.ts';

type CardButtonProps = {
  readonly page: BoardPage;
  readonly card: CardSnapshot;
  readonly labels: ShownBoard['labels'];
  /** Whether the card lies there as a paper. Otherwise a dot has its colour. */
  readonly isPaper?: boolean;
};

/** Opens the card that it names. */
export function CardButton({ page, card, labels, isPaper = false }: CardButtonProps) {
  const { id, title } = card;
  const paper = cardPaper(card, labels);
  return (
    <button
      class={isPaper ? 'card-link paper' : 'card-link'}
      type="button"
      data-card-id={id}
      data-paper={isPaper ? paper : undefined}
      onClick={() => page.open(id)}
    >
      {!isPaper && <span class="dot paper" data-paper={paper} />}
      <span class="card-link-title" dir="auto">
        {startOf(title)}
      </span>
    </button>
  );
}
