export const MARK_COLOURS = ['#ffd447', '#5ec8ff', '#ff6b9d', '#7ee787', '#c792ea', '#ff9f5b', '#8fa6ff'] as const;

function ownIndex(author: string): number {
  let hash = 0;
  for (let at = 0; at < author.length; at++) hash = (Math.imul(hash, 31) + author.charCodeAt(at)) >>> 0;
  return hash % MARK_COLOURS.length;
}

/** Everybody who draws now has a colour of their own, the same on all screens, as long as there are enough. */
export function colourAuthors(authors: Iterable<string>): ReadonlyMap<string, string> {
  const colours = new Map<string, string>();
  for (const author of [...new Set(authors)].sort()) {
    const taken = new Set(colours.values());
    let index = ownIndex(author);
    const colour = () => MARK_COLOURS[index % MARK_COLOURS.length] as string;
    while (taken.size < MARK_COLOURS.length && taken.has(colour())) index++;
    colours.set(author, colour());
  }
  return colours;
}
