/**
 * For a list in which Tab reaches only one row. Returns the row to which the key leads from the focused one. `rows` is the
 * selector of the rows.
 */
export function rowFrom(
  { key, target, currentTarget }: Pick<KeyboardEvent, 'key' | 'target' | 'currentTarget'>,
  rows: string,
): HTMLElement | undefined {
  const all = [...(currentTarget as HTMLElement).querySelectorAll<HTMLElement>(rows)];
  const place = all.indexOf(target as HTMLElement);
  switch (key) {
    case 'ArrowUp':
      return place === -1 ? all.at(-1) : all[Math.max(place - 1, 0)];
    case 'ArrowDown':
      return all[Math.min(place + 1, all.length - 1)];
    case 'Home':
      return all[0];
    case 'End':
      return all.at(-1);
    default:
      return undefined;
  }
}
