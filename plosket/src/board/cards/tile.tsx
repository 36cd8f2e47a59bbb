import { cardLabels, cardPaper } from '../../../../lib/board/document/papers.ts';
import type { CardSnapshot } from '../../../../lib/board/view.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { RoomAvatar } from '../../../../lib/ui/room-avatar.tsx';
import { startOf } from '../../words/start-of.ts';
import { boardAddress } from '../address.ts';
import type { HeldLook } from '../moving/card-hand.ts';
import type { BoardPage } from '../page.ts';
import type { ShownBoard } from '../shown-board.ts';
import { cardFacts, dueWords, labelWords, spokenCard } from './tile-words.ts';

/** What has the focus when a card has it: the link of its tile or, in a table or month, its button. */
export function cardSelector(cardId: string): string {
  const card = `[data-card-id="${CSS.escape(cardId)}"]`;
  return `.card-item${card} > a, .card-link${card}`;
}

/** More of them would hide what the card is about. */
const MOST_FACES = 3;

type CardTileProps = {
  readonly page: BoardPage;
  readonly card: CardSnapshot;
  /** Its column counts as done. */
  readonly isDone: boolean;
  readonly labels: ShownBoard['labels'];
  readonly members: ShownBoard['members'];
  readonly today: string;
  readonly isOpen: boolean;
  /** The look of the tile while the person moves it. */
  readonly heldLook: HeldLook | null;
};

export function CardTile({ page, card, isDone, labels: known, members, today, isOpen, heldLook }: CardTileProps) {
  const { id, title, status, dueDate, attachments, assignees } = card;
  const labels = cardLabels(card, known);
  const due = dueDate === null ? null : dueWords(dueDate, today, isDone);
  const facts = cardFacts(card, attachments.length);
  const assigned = members.filter(({ pubkey }) => assignees.includes(pubkey));
  return (
    <li class={heldLook ? `card-item ${heldLook}` : 'card-item'} data-card-id={id} data-column-id={status}>
      <a
        class="card-button paper"
        data-paper={cardPaper(card, known)}
        href={boardAddress(page.board.boardId, id)}
        draggable={false}
        // the card keys choose the one that Tab leads to
        tabIndex={-1}
        aria-description={spokenCard(card, { labels, facts, due, assigned })}
        aria-current={isOpen || undefined}
        onClick={(event) => {
          const { button, ctrlKey, metaKey, shiftKey, altKey } = event;
          if (button !== 0 || ctrlKey || metaKey || shiftKey || altKey) return;
          event.preventDefault();
          page.open(id);
        }}
      >
        {labels.length > 0 && (
          <span class="card-labels" dir="auto" aria-hidden="true">
            {labelWords(labels)}
          </span>
        )}
        <span class="card-title" dir="auto">
          {startOf(title)}
        </span>
        {(due || facts.length + assigned.length > 0) && (
          <span class="card-facts" aria-hidden="true">
            {due && <span class={due.look}>{due.text}</span>}
            {facts.map(({ icon, text, spoken }) => (
              <span key={icon} title={spoken}>
                <Icon name={icon} />
                {text}
              </span>
            ))}
            {assigned.length > 0 && (
              <span class="card-faces" title={assigned.map(({ name }) => name).join(', ')}>
                {assigned.slice(0, MOST_FACES).map(({ pubkey, name }) => (
                  <RoomAvatar key={pubkey} roomId={pubkey} title={name} />
                ))}
                {assigned.length > MOST_FACES && `+${assigned.length - MOST_FACES}`}
              </span>
            )}
          </span>
        )}
      </a>
    </li>
  );
}
