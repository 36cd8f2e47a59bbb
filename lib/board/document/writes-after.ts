import * as Y from 'yjs';
import { findRun, isAbove, lineTo } from './late-writes.ts';

/**
 * Gives the writes to the same entry that count rather than this one, in no particular order. Removed ones may be joined, and then have the id
 * of the first.
 */
export function* writesAfter({ store }: Y.Doc, id: Y.ID): Iterable<Y.ID> {
  const line = lineTo(id, store);
  const known = new Map<Y.Item, boolean>();

  /** The first clock that is not on the line. Of joined writes, only some may lie there. */
  function startBeside({ id }: Y.Item): number {
    const at = findRun(line, id);
    return (at === null ? null : line.runs[at]?.end) ?? id.clock;
  }

  /** Gives null where that depends on the write on which this one builds. */
  function compare(item: Y.Item): boolean | null {
    const { client, clock } = item.id;
    const start = startBeside(item);
    if (start >= clock + item.length) return false;
    const origin = start > clock ? Y.createID(client, start - 1) : item.origin;
    const at = origin ? findRun(line, origin) : -1;
    return at === null ? null : isAbove(line, at, { id: item.id, origin });
  }

  function isAfter(item: Y.Item): boolean {
    const way = [item];
    // those that are looked at are added on the way
    for (const each of way) {
      const found = known.get(each) ?? compare(each);
      if (found === null) way.push(Y.getItem(store, each.origin as Y.ID) as Y.Item);
      else for (const passed of way) known.set(passed, found);
    }
    return known.get(item) as boolean;
  }

  const { parent, parentSub } = Y.getItem(store, id) as Y.Item;
  let item = (parent as Y.AbstractType<unknown>)._map.get(parentSub as string) ?? null;
  for (; item; item = item.left) if (isAfter(item)) yield Y.createID(item.id.client, startBeside(item));
}
