import type { PlacedDraft } from './drafts.ts';
import type { BoardNotice } from './options.ts';
import type { PartProps } from './page.ts';
import type { ShownBoard } from './shown-board.ts';
import { copyWords } from './unsaved-words.ts';

/** What the person was writing for a card or a list that is gone. No field leads to it, so it is shown until it is copied or dropped. */
export function lostDrafts({ page, shown }: PartProps): readonly BoardNotice[] {
  const { view, mayWrite, openCardId } = shown;
  // the first look at a large board lacks most of its cards
  const isWhole = view.activityKey !== '';
  if (!mayWrite || !isWhole) return [];
  const forget = (draft: PlacedDraft) => {
    page.drafts.forget(draft);
    page.redraw();
  };
  return page.drafts
    .all()
    .filter((draft) => draft.boardId === view.boardId && whatIsGone(draft, shown) !== null)
    .filter(({ cardId }) => cardId === undefined || cardId !== openCardId)
    .map((draft) => ({
      id: `lost ${draft.cardId} ${draft.columnId} ${draft.field}`,
      text: `Not saved, because its ${whatIsGone(draft, shown)} was deleted: ${draft.field}`,
      detail: draft.typed,
      actions: [
        {
          label: 'Copy text',
          async run() {
            const isCopied = await copyWords([draft], view);
            page.say(isCopied ? 'Text copied.' : 'Select the text and copy it.');
            if (isCopied) forget(draft);
          },
        },
        { label: 'Discard', run: () => forget(draft) },
      ],
    }));
}

function whatIsGone({ cardId, columnId }: PlacedDraft, { view, lists }: ShownBoard): 'card' | 'column' | null {
  if (cardId !== undefined) return view.records.some(({ id }) => id === cardId) ? null : 'card';
  return columnId === undefined || lists.some(({ id }) => id === columnId) ? null : 'column';
}
