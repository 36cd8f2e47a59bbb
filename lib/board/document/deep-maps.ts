import * as Y from 'yjs';
import { MAX_MAP_DEPTH } from './update-shape.ts';

/*
 * Edits of own boards are refused when maps lie too deep in each other. On the board of a room, no change is refused: later ones build on it.
 * So the library takes such maps for removed ones there. The depth of a map never changes, and all devices leave out the same ones.
 */

const { integrate } = Y.ContentType.prototype;

Y.ContentType.prototype.integrate = function (transaction, item) {
  if (depthOf(item) <= MAX_MAP_DEPTH) {
    integrate.call(this, transaction, item);
    return;
  }
  item.content = new Y.ContentDeleted(item.length);
  item.content.integrate(transaction, item);
};

function depthOf(item: Y.Item): number {
  let depth = 0;
  for (let above: Y.Item | null = item; above; above = (above.parent as Y.AbstractType<unknown>)._item) depth++;
  return depth;
}
