/*
 * Builds the menu entries for a card and carries out its deletion. Deleting runs in a fixed order:
 * ask, check the right to write, note the neighbour, send, and only after success drop the drafts,
 * close the card and move the focus.
 */
import type { CardSnapshot } from '../../../../lib/board/view.ts';
import type { MenuItem } from '../../../../lib/ui/menu.tsx';
import { archiveCard } from '../archive/archive-card.ts';
import { copyCardLink } from '../card-link-dialog.tsx';
import { cardSelector } from '../cards/tile.tsx';
import { openMoveCardDialog } from '../moving/move-dialog.tsx';
import { focusAfterRemoval } from '../neighbours.ts';
import type { BoardPage } from '../page.ts';
import type { CardPartProps } from './part.ts';

export function cardSections({ page, shown, card }: CardPartProps): readonly (readonly MenuItem[])[] {
  const { cardLink, cardItems } = page.options;
  // A group with nothing to offer stays in the list as an empty array, so callers have to look at
  // the lengths of the groups, not at their number.
  return [
    cardLink ? [{ label: 'Copy link', icon: 'link', run: () => void copyCardLink(page, cardLink(card.id)) }] : [],
    shown.mayWrite
      ? [
          { label: 'Move to…', run: () => openMoveCardDialog(page, card.id) },
          { label: 'Archive card', run: () => void archiveCard(page, card.id) },
        ]
      : [],
    cardItems?.(card.id) ?? [],
  ];
}

export async function deleteCard({ page, card, change }: CardPartProps): Promise<void> {
  const isMeant = await page.dialogs.confirmInRoom(page, {
    title: `Delete ${card.title}?`,
    message: 'This deletes the card for everyone on this board. Press Y to confirm, or Escape to keep it.',
    confirmKey: 'y',
    confirmLabel: 'Delete card',
    cancelLabel: 'Keep card',
    danger: true,
  });
  // The right to write may have gone while the question was open, so it is read afresh from the
  // page.
  if (!isMeant || !page.shown().mayWrite) return;
  // Has to be found before the deletion, while the card still has a place among the records.
  const next = focusAfterRemoval(page.shown().view.records, card.id);
  if (!(await change({ type: 'deleteRecord', id: card.id }))) return;
  forgetDrafts(page, card);
  closeTo(page, next?.cardId ?? null);
  page.say('Card deleted.');
}

export function forgetDrafts({ drafts }: Pick<BoardPage, 'drafts'>, { id }: Pick<CardSnapshot, 'id'>): void {
  for (const draft of drafts.all()) if (draft.cardId === id) drafts.forget(draft);
}

function closeTo(page: BoardPage, cardId: string | null): void {
  page.open(null);
  // Without a neighbour, or when its tile can't take the focus, the board's title button gets it.
  if (!cardId || !page.focus(cardSelector(cardId))) page.focus('.board-title-button');
}
