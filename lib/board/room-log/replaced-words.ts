import * as Y from 'yjs';
import { isSharedMap, type SharedMap, write } from '../document/shared-map.ts';
import { BOARD_MAPS, MAX_MAP_DEPTH } from '../document/update-shape.ts';
import { isMendingId } from '../encoding/person-client-id.ts';

/*
 * A device that puts a card right writes all of it anew. It may lack what a member wrote there last, or offline. That member's own device finds
 * this in what was replaced, and writes it on the new card.
 */

/** Stands for a map that was made there, such as a new comment. What lies in it follows. */
const MAP = Symbol('map');

export type ReplacedWord = {
  readonly path: readonly string[];
  readonly value: unknown;
  /** Relays have it, so other members may have written over it since. */
  readonly isHeard: boolean;
};

/** Reads a transaction before the library forgets what was replaced. `isOwn` and `isHeard` tell of what was written under an id. */
export function findReplacedWords(
  { doc, changed, beforeState }: Y.Transaction,
  isOwn: (id: Y.ID) => boolean,
  isHeard: (id: Y.ID) => boolean,
): readonly ReplacedWord[] {
  const wasThere = ({ id }: Y.Item) => id.clock < (beforeState.get(id.client) ?? 0);
  const places: { readonly map: SharedMap; readonly path: readonly string[] }[] = [];
  for (const name of BOARD_MAPS) {
    const map = doc.getMap(name);
    for (const key of changed.get(map as Y.AbstractType<unknown> as never) ?? []) {
      const latest = key === null ? undefined : map._map.get(key);
      if (!latest || wasThere(latest) || !isMendingId(latest.id.client)) continue;
      let before = latest.left;
      while (before && !wasThere(before)) before = before.left;
      const replaced = before && mapIn(before);
      if (replaced) places.push({ map: replaced, path: [name, key as string] });
    }
  }

  const found: ReplacedWord[] = [];
  // maps that lie in these are added on the way
  for (const { map, path } of places) {
    for (const [key, item] of map._map) {
      const at = [...path, key];
      const inner = mapIn(item);
      const isWord = inner !== null || item.content instanceof Y.ContentAny;
      const value = inner ? MAP : item.content.getContent()[0];
      if (isWord && isOwn(item.id)) found.push({ path: at, value, isHeard: isHeard(item.id) });
      // a member's own program can nest maps without end
      if (inner && at.length < MAX_MAP_DEPTH) places.push({ map: inner, path: at });
    }
  }
  return found;
}

const mapIn = ({ content }: Y.Item): SharedMap | null =>
  content instanceof Y.ContentType && isSharedMap(content.type) ? content.type : null;

/** Leaves out what has no place any more, as when another member has removed a comment. */
export function writeAgain(doc: Y.Doc, words: readonly ReplacedWord[]): void {
  for (const { path, value, isHeard } of words) {
    const [name = '', ...keys] = path;
    const key = keys.pop() ?? '';
    let into: unknown = doc.getMap(name);
    for (const each of keys) into = isSharedMap(into) ? into.get(each) : null;
    if (!isSharedMap(into) || ((isHeard || value === MAP) && into.has(key))) continue;
    write(into, key, value === MAP ? new Y.Map() : value);
  }
}
