/** Of all rows, Tab reaches one. The arrow keys lead to the others, and from a row to the button of its menu and back. */
export function moveInList(event: KeyboardEvent): void {
  const target = event.target as HTMLElement;
  // in an open menu, and on its button, they are the menu's
  if (event.defaultPrevented || target.closest('[role="menu"]')) return;
  const next = besideIt(event.key, target) ?? rowFrom(event.key, target, event.currentTarget as HTMLElement);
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

function rowFrom(key: string, target: HTMLElement, list: HTMLElement): HTMLElement | undefined {
  const buttons = [...list.querySelectorAll<HTMLElement>('.open')];
  const place = buttons.indexOf(target);
  switch (key) {
    case 'ArrowUp':
      return place === -1 ? buttons.at(-1) : buttons[Math.max(place - 1, 0)];
    case 'ArrowDown':
      return buttons[Math.min(place + 1, buttons.length - 1)];
    case 'Home':
      return buttons[0];
    case 'End':
      return buttons.at(-1);
    default:
      return undefined;
  }
}
