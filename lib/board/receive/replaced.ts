import * as Y from 'yjs';
import { isSharedMap, type SharedMap } from '../document/shared-map.ts';
import type { ReplacedChange } from '../view.ts';

/** The fields of which a writer is told when another member has replaced them at the same time. */
export const WATCHED_FIELDS = ['title', 'description', 'dueDate', 'status'] as const;

export type WatchedField = (typeof WATCHED_FIELDS)[number];

const LONGEST_CHAIN = 10_000;

/** Finds fields of cards that this device wrote, and in whose place `theirs` has a value from a member who did not know of that. */
export function findFieldConflicts(
  mine: Y.Doc,
  theirs: Y.Doc,
  isOwnClient: (client: number) => boolean,
): readonly Omit<ReplacedChange, 'id'>[] {
  const conflicts: Omit<ReplacedChange, 'id'>[] = [];
  for (const { recordId, field } of newFields(mine, theirs)) {
    const [own, other] = [cardOf(mine, recordId), cardOf(theirs, recordId)];
    const [ownItem, otherItem] = [own?._map.get(field), other?._map.get(field)];
    if (!ownItem || !otherItem || isSame(ownItem.id, otherItem.id)) continue;
    if (!isOwnClient(ownItem.id.client) || isOwnClient(otherItem.id.client)) continue;
    if (wasKnown(ownItem, otherItem, mine, theirs)) continue;
    const [mineNow, theirsNow] = [own?.get(field) ?? null, other?.get(field) ?? null];
    if (mineNow !== theirsNow) conflicts.push({ recordId, field, mine: mineNow, theirs: theirsNow });
  }
  return conflicts;
}

/** The entries that the edit adds. Only these can have replaced something, and looking at all cards would take longer than the edit. */
function newFields(mine: Y.Doc, theirs: Y.Doc) {
  const records = theirs.getMap('records');
  const found = new Map<string, { readonly recordId: string; readonly field: WatchedField }>();
  for (const [client, structs] of theirs.store.clients) {
    const from = Y.getState(mine.store, client);
    for (let at = structs.length - 1; at >= 0; at--) {
      const struct = structs[at] as Y.Item | Y.GC;
      if (struct.id.clock + struct.length <= from) break;
      if (!(struct instanceof Y.Item)) continue;
      const card = struct.parent instanceof Y.Map ? struct.parent._item : null;
      const field = WATCHED_FIELDS.find((each) => each === struct.parentSub);
      if (!field || !card?.parentSub || card.parent !== records) continue;
      found.set(`${field} ${card.parentSub}`, { recordId: card.parentSub, field });
    }
  }
  return found.values();
}

function cardOf(doc: Y.Doc, recordId: string): SharedMap | null {
  const card = doc.getMap('records').get(recordId);
  return isSharedMap(card) ? card : null;
}

/** Each value names the one that its writer saw in its place. */
function wasKnown(own: Y.Item, other: Y.Item, mine: Y.Doc, theirs: Y.Doc): boolean {
  let item: Y.Item | Y.GC = other;
  for (let step = 0; step < LONGEST_CHAIN; step++) {
    if (!(item instanceof Y.Item) || !item.origin) return false;
    const { origin } = item;
    if (isSame(origin, own.lastId)) return true;
    if (origin.clock < Y.getState(mine.store, origin.client)) return false;
    item = Y.getItem(theirs.store, origin);
  }
  return false;
}

const isSame = (a: Y.ID, b: Y.ID) => a.client === b.client && a.clock === b.clock;
