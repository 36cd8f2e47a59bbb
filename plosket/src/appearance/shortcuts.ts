export type Shortcut = { readonly keys: string; readonly meaning: string };

/** "$" stands for the command key. */
const SHORTCUTS: readonly (readonly [keys: string, meaning: string])[] = [
  ['↑ ↓ / K J', 'Previous or next card'],
  ['← → / H L', 'Neighbouring column'],
  ['Home / End', 'First or last card'],
  ['Enter', 'Open card'],
  ['Space', 'Pick up a card to move; Space or Enter drops it'],
  ['Escape', 'Cancel move or close the current panel'],
  ['M', 'Move card to another column'],
  ['N', 'New card in the focused column'],
  ['A', 'Assign or unassign yourself'],
  ['D', 'Focus due date'],
  ['L (in card detail)', 'Focus labels'],
  ['C', 'Focus comment'],
  ['I', 'Invite people or open People'],
  ['Delete / Backspace', 'Delete the focused card after confirmation'],
  ['$+K', 'Search cards, boards and actions'],
  ['$+/', 'Keyboard shortcuts'],
  ['$+Z / Shift+$+Z', 'Undo / redo your own last change outside text fields'],
  ['$+Enter', 'Post a comment'],
  ['$+F6 / Shift+$+F6', 'Next / previous region'],
];

const APPLE = /mac|iphone|ipad|ipod/i;

/** The shortcuts, with the command key by the name that the person's keyboard gives it. */
export function boardShortcuts(platform: string): readonly Shortcut[] {
  const command = APPLE.test(platform) ? 'Cmd' : 'Ctrl';
  return SHORTCUTS.map(([keys, meaning]) => ({ keys: keys.replaceAll('$', command), meaning }));
}

export type PageKeyActions = {
  openShortcuts(): void;
  cycleRegion(backwards: boolean): void;
};

/** Keys are for what waits for an answer then. */
export const hasDialog = (document: Document): boolean => document.querySelector('dialog:modal') !== null;

/** The two shortcuts that work everywhere on the page. Gives their end. */
export function watchPageKeys(document: Document, { openShortcuts, cycleRegion }: PageKeyActions): () => void {
  function onKey(event: KeyboardEvent): void {
    if (event.defaultPrevented || event.isComposing || hasDialog(document)) return;
    if (!(event.ctrlKey || event.metaKey) || event.altKey) return;
    // on some keyboards the slash needs Shift, on others its key gives another letter
    if (event.key === '/' || event.code === 'Slash') openShortcuts();
    else if (event.key === 'F6') cycleRegion(event.shiftKey);
    else return;
    event.preventDefault();
  }

  document.addEventListener('keydown', onKey);
  return () => document.removeEventListener('keydown', onKey);
}

/** Where letters are typed, they are no shortcuts. */
export const isTextEntry = (target: HTMLElement): boolean =>
  target.isContentEditable || target.closest('input, textarea, select') !== null;
