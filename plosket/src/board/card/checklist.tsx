/*
 * Shows a card's checklist with its progress and, for those who may write, a menu for each item
 * and a form for new ones. Toggling, moving and deleting go through `change`, which reports a
 * refusal for the whole card. Adding goes straight to `page.send`, so that a rejection reaches the
 * form that holds the text. The menus read the list from the page when they need it, not from the
 * props they were drawn with.
 */
import type { ChecklistItemSnapshot } from '../../../../lib/board/view.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { MenuButton, type MenuSections } from '../../../../lib/ui/menu.tsx';
import { neighboursBeside } from '../neighbours.ts';
import type { CardPartProps } from './part.ts';
import { TextForm } from './text-form.tsx';

const LONGEST_ITEM = 2000;

export function CardChecklist(props: CardPartProps) {
  const { page, shown, card, change } = props;
  const { id: recordId, checklist } = card;
  // Counted at each drawing, not stored, so it can't drift from the items: two ticked of three
  // reads "2 of 3".
  const done = checklist.filter((item) => item.done).length;
  return (
    <section class="card-part" aria-labelledby="card-checklist">
      <div class="card-part-head">
        <h3 id="card-checklist">Checklist</h3>
        {checklist.length > 0 && (
          <>
            <progress max={checklist.length} value={done} aria-labelledby="card-checklist" />
            <span class="hint">
              {done} of {checklist.length}
            </span>
          </>
        )}
      </div>
      {checklist.length > 0 && (
        <ul class="checklist">
          {checklist.map(({ id: itemId, text, done: isDone }) => (
            <li key={itemId}>
              <label class="choice">
                <input
                  type="checkbox"
                  checked={isDone}
                  disabled={!shown.mayWrite}
                  onChange={() => void change({ type: 'checklistToggle', recordId, itemId })}
                />
                <span dir="auto">{text}</span>
              </label>
              {shown.mayWrite && (
                <MenuButton
                  id={`checklist-options-${itemId}`}
                  class="icon-button"
                  label={`${text} options`}
                  sections={() => itemSections(props, itemId)}
                >
                  <Icon name="more" />
                </MenuButton>
              )}
            </li>
          ))}
        </ul>
      )}
      {shown.mayWrite && (
        <TextForm
          page={page}
          cardId={recordId}
          label="New checklist item"
          class="quick-add-form"
          longest={LONGEST_ITEM}
          send={(text) => page.send({ type: 'checklistAdd', recordId, text })}
        >
          {(isBusy) => (
            <>
              <Icon name="plus" />
              <button class="primary" type="submit" aria-disabled={isBusy}>
                Add item
              </button>
            </>
          )}
        </TextForm>
      )}
    </section>
  );
}

function itemSections({ page, card: { id: recordId }, change }: CardPartProps, itemId: string): MenuSections {
  // Asks the page for the present state, because others may change the list while a menu or a
  // question is open. A card that has gone gives an empty list, in which no item is found.
  const itemsNow = (): readonly ChecklistItemSnapshot[] =>
    page.shown().view.records.find(({ id }) => id === recordId)?.checklist ?? [];
  // Gives a list of one entry or none, so that the caller can spread it into the section. `by` is
  // the direction: -1 is up, 1 is down.
  const step = (label: string, by: 1 | -1) => {
    const move = () => {
      // Worked out again at the click, since the neighbours found when the menu was built may have
      // moved or gone by then. If there is no place left to go to, nothing is sent.
      const place = neighboursBeside(itemsNow(), itemId, by);
      if (place) void change({ type: 'checklistReorder', recordId, itemId, ...place });
    };
    // An item that can't move that way gets no entry for it at all, instead of one that does
    // nothing.
    return neighboursBeside(itemsNow(), itemId, by) ? [{ label, run: move }] : [];
  };
  const remove = async () => {
    const text = itemsNow().find(({ id }) => id === itemId)?.text ?? '';
    const isMeant = await page.dialogs.confirmInRoom(page, {
      title: `Delete ${text}?`,
      message: 'This removes the item for everyone.',
      confirmLabel: 'Delete item',
      cancelLabel: 'Keep item',
      danger: true,
    });
    // `change` answers with false on a refusal and does not throw, so the focus is moved below in
    // that case too.
    if (isMeant) await change({ type: 'checklistDelete', recordId, itemId });
    // Also runs when the item is kept. After a deletion the item's own menu button is gone, so the
    // focus needs a place that stays. The name sought here equals the label given to `TextForm`
    // above; keep the two alike.
    page.focus('.card-detail [name="New checklist item"]');
  };
  return [
    [...step('Move up', -1), ...step('Move down', 1), { label: 'Delete item', danger: true, run: () => void remove() }],
  ];
}
