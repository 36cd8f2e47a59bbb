import { rowFrom } from '../../../../lib/ui/row-keys.ts';

/**
 * Moves the focus in the list. Tab reaches one of all rows, and the arrow keys lead to the others, and from a row to the button
 * of its menu and back.
 */
export function moveInList(event: KeyboardEvent): void {
  const target = event.target as HTMLElement;
  // an open menu and its button handle the arrow keys themselves
  if (event.defaultPrevented || target.closest('[role="menu"]')) return;
  const next = besideIt(event.key, target) ?? rowFrom(event, '.open');
  if (!next) return;
  event.preventDefault();
  next.focus();
}

function besideIt(key: string, target: HTMLElement): HTMLElement | null {
  const row = target.closest('.roomRow');
  if (key === 'ArrowRight' && target.matches('.open')) return row?.querySelector<HTMLElement>('.rowMenu') ?? null;
  if (key === 'ArrowLeft' && target.matches('.rowMenu')) return row?.querySelector<HTMLElement>('.open') ?? null;
  return null;
}
