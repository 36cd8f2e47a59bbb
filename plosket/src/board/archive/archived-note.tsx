import { useState } from 'preact/hooks';
import type { CardSnapshot } from '../../../../lib/board/view.ts';
import { forgetDrafts } from '../card/card-actions.ts';
import { FieldError } from '../field-error.tsx';
import type { BoardPage } from '../page.ts';
import { refusalText } from '../refusals.ts';

const NO_COLUMN = 'There is no column to restore it to. Add a column first, then restore the card.';

/** The note on an archived card, with the ways to bring it back or delete it. */
export function ArchivedNote({ page, card }: { readonly page: BoardPage; readonly card: CardSnapshot }) {
  const [problem, setProblem] = useState('');
  const { mayWrite, view } = page.shown();
  const { id, title } = card;
  if (view.ended) return null;

  async function restore(): Promise<void> {
    setProblem('');
    if (page.shown().lists.length === 0) {
      setProblem(NO_COLUMN);
      return;
    }
    try {
      await page.send({ type: 'restoreRecord', id });
    } catch (error) {
      setProblem(refusalText(error));
      return;
    }
    const now = page.shown().view;
    const status = now.records.find((each) => each.id === id)?.status;
    page.focus('#card-detail-heading');
    page.say(`${title} restored to ${now.columns.find((column) => column.id === status)?.name}.`);
  }

  async function remove(): Promise<void> {
    const isMeant = await page.dialogs.confirmInRoom(page, {
      title: `Delete ${title} for everyone?`,
      message: 'Anyone who already opened it may still have a copy.',
      confirmLabel: 'Delete for everyone',
      cancelLabel: 'Keep card',
      danger: true,
    });
    if (!isMeant || !page.shown().mayWrite || !(await page.run({ type: 'deleteRecord', id }))) return;
    forgetDrafts(page, card);
    page.open(null);
    page.focus('.board-title-button');
    page.say('Card deleted.');
  }

  return (
    <div class="notice archived-note">
      <p>
        {mayWrite
          ? 'Archived. Restore it to change it.'
          : 'Archived. This board can’t be changed right now, so the card can’t be restored.'}
      </p>
      {mayWrite && (
        <div>
          <button type="button" onClick={() => void restore()}>
            Restore card
          </button>
          <button class="danger" type="button" onClick={() => void remove()}>
            Delete for everyone
          </button>
        </div>
      )}
      <FieldError id="restore-error" text={problem} />
    </div>
  );
}
