import { hasDialog, isTextEntry } from '../appearance/shortcuts.ts';
import { deleteCard } from './card/card-actions.ts';
import { openCardAt } from './open-at.ts';
import type { BoardPage } from './page.ts';

const INVITES = ['People', 'Invite people'];

/** Puts the person on a card, or takes them off it. */
export async function toggleOwnPlace({ identity, shown, run, say }: BoardPage, id: string): Promise<void> {
  const { personPubkey: pubkey } = identity;
  const card = shown().view.records.find((each) => each.id === id);
  if (!card) return;
  const isOn = card.assignees.includes(pubkey);
  if (!(await run({ type: isOn ? 'removeAssignee' : 'addAssignee', id, pubkey }))) return;
  say(`${card.title} is ${isOn ? 'no longer ' : ''}assigned to you.`);
}

/** Keys of the whole board. Those of its tiles come first, and what they have taken is left alone. */
export function handleBoardKeys(event: KeyboardEvent, page: BoardPage, search: () => void): void {
  const { ownerDocument: document } = page.root;
  const { defaultPrevented, isComposing, altKey, ctrlKey, metaKey, shiftKey } = event;
  // an open menu has letters and Escape for itself
  const isTaken = hasDialog(document) || document.querySelector('.menu:popover-open') !== null;
  if (defaultPrevented || isComposing || altKey || isTaken) return;
  const key = event.key.toLowerCase();
  const target = event.target as HTMLElement;
  const isText = isTextEntry(target);
  // letters that are typed into a text are no shortcuts of the board
  if (isText && !ctrlKey && !metaKey && key !== 'escape') return;
  const { openCardId, mayWrite, view } = page.shown();

  function take(action: () => void): void {
    event.preventDefault();
    action();
  }

  if (ctrlKey || metaKey) {
    // in a frame, the window's menu takes the first of these keys
    if (key === 'k' || key === 'f') take(search);
    else if (key === 'z' && !isText && mayWrite) take(() => void page.run({ type: shiftKey ? 'redo' : 'undo' }));
    return;
  }
  if (key === 'escape' && openCardId !== null) {
    take(() => {
      if (isText) target.blur();
      page.open(null);
    });
    return;
  }
  const isInDetail = target.closest('.card-detail') !== null;
  const cardId = isInDetail ? openCardId : target.closest<HTMLElement>('[data-card-id]')?.dataset.cardId;
  const card = view.records.find(({ id }) => id === cardId);
  if (isText || !card || !mayWrite) return;

  const { id } = card;
  const invite = page.options.actions?.(view).find(({ label }) => INVITES.includes(label));
  const remove = () => void deleteCard({ page, shown: page.shown(), card, change: page.run });
  const actions: Readonly<Record<string, (() => void) | undefined>> = {
    i: invite?.run,
    a: () => void toggleOwnPlace(page, id),
    delete: remove,
    backspace: remove,
    d: () => openCardAt(page, id, 'due'),
    c: isInDetail ? () => openCardAt(page, id, 'comment') : undefined,
    l: isInDetail ? () => openCardAt(page, id, 'labels') : undefined,
  };
  const action = Object.hasOwn(actions, key) ? actions[key] : undefined;
  if (action) take(action);
}
