import type * as Y from 'yjs';
import { isSharedMap, type SharedMap } from './shared-map.ts';

/** An entry of a map in a board's document. An empty text over it frees its space on every device. */
export type OverlongText = { readonly map: SharedMap; readonly key: string };

/** What members see of a map: the texts that are shown at any length, and the maps inside. */
type Seen = { readonly texts: readonly string[]; inside(key: string): Seen };

/** Later programs may write under further names. Nothing that they need there for a board is as long as this. */
export const LONGEST_UNSEEN_TEXT = 64 * 1024;

const UNSEEN: Seen = { texts: [], inside: () => UNSEEN };
const seen = (texts: readonly string[], inside: Readonly<Record<string, Seen>> = {}): Seen => ({
  texts,
  inside: (key) => (Object.hasOwn(inside, key) ? (inside[key] as Seen) : UNSEEN),
});
const eachSeen = (entry: Seen): Seen => ({ texts: [], inside: () => entry });

/** Places count as seen, although no screen writes them out: without them, cards would change their column or their order. */
const BOARD: Readonly<Record<string, Seen>> = {
  meta: seen(['name']),
  columns: eachSeen(seen(['name', 'order'])),
  labels: eachSeen(seen(['name'])),
  records: eachSeen(
    seen(['title', 'description', 'status', 'order'], {
      checklist: eachSeen(seen(['text', 'order'])),
      comments: eachSeen(seen(['text'])),
    }),
  ),
  views: UNSEEN,
};

/**
 * Finds the long texts that no screen shows. Members could not find them to delete them, and everybody who opens the board has to load them.
 */
export function overlongTexts(doc: Y.Doc): readonly OverlongText[] {
  const found: OverlongText[] = [];
  // maps that lie in these are added on the way
  const maps = Object.entries(BOARD).map(([name, what]) => ({ map: doc.getMap(name) as SharedMap, what }));
  for (const { map, what } of maps) {
    map.forEach((value, key) => {
      if (isSharedMap(value)) maps.push({ map: value, what: what.inside(key) });
      else if (!what.texts.includes(key) && lengthOf(value) > LONGEST_UNSEEN_TEXT) found.push({ map, key });
    });
  }
  return found;
}

/** The letters of a text, or of a list or an object as it would be written out. */
function lengthOf(value: unknown): number {
  if (typeof value === 'string') return value.length;
  return typeof value === 'object' && value !== null ? JSON.stringify(value).length : 0;
}
