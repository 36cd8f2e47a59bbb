/** A longer pause between two letters starts a new word. */
const SAME_WORD_MS = 700;

/**
 * Returns the item to which a key leads from the one at `from` (-1 for none), or null. `typed` holds the letters that were
 * typed to find an item.
 */
export function nextMenuItem(key: string, from: number, labels: readonly string[], typed: string): number | null {
  const last = labels.length - 1;
  if (last < 0) return null;
  switch (key) {
    case 'ArrowDown':
      return from === last ? 0 : from + 1;
    case 'ArrowUp':
      return from <= 0 ? last : from - 1;
    case 'Home':
      return 0;
    case 'End':
      return last;
  }
  if (typed === '') return null;
  const inOrder = labels.map((_, place) => (from + 1 + place) % labels.length);
  return inOrder.find((place) => labels[place]?.trim().toLowerCase().startsWith(typed)) ?? null;
}

/**
 * Joins letters that are typed quickly one after the other. Returns them with this key included, or an empty text for a key
 * that is not a letter.
 */
export function createTypedWord(): (event: Pick<KeyboardEvent, 'key' | 'timeStamp'>) => string {
  let word = '';
  let latest = Number.NEGATIVE_INFINITY;
  return ({ key, timeStamp }) => {
    // a space presses the item
    if ([...key].length !== 1 || key === ' ') return '';
    word = (timeStamp - latest > SAME_WORD_MS ? '' : word) + key.toLowerCase();
    latest = timeStamp;
    return word;
  };
}
