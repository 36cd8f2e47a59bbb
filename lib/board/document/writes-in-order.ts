import * as Y from 'yjs';

type Store = Y.Doc['store'];

/** Maps with the keys of some of their entries. */
type Entries = ReadonlyMap<Y.AbstractType<unknown>, ReadonlyMap<string, unknown>>;

/** Gives the writes to each entry the order in which the library's own comparisons would have put them. */
export function putInOrder(entries: Entries, store: Store): void {
  cutWhereOthersBelong(entries, store);
  for (const latest of latestOf(entries)) {
    let before: Y.Item | null = null;
    for (const item of inOrder(latest, store)) {
      item.left = before;
      if (before) before.right = item;
      before = item;
    }
  }
}

function* latestOf(entries: Entries): Iterable<Y.Item> {
  for (const [map, keys] of entries) {
    for (const key of keys.keys()) {
      const latest = map._map.get(key);
      if (latest) yield latest;
    }
  }
}

/** Each write comes right before all that build on it. */
function inOrder(latest: Y.Item, store: Store): readonly Y.Item[] {
  const builtOn = new Map<Y.Item | null, Y.Item[]>();
  for (let item: Y.Item | null = latest; item; item = item.left) {
    const base = baseOf(item, store);
    const others = builtOn.get(base);
    if (others) others.push(item);
    else builtOn.set(base, [item]);
  }
  const ordered: Y.Item[] = [];
  // the last one is taken first
  const next = builtOn.get(null)?.sort(laterFirst) ?? [];
  for (let item = next.pop(); item; item = next.pop()) {
    ordered.push(item);
    for (const each of builtOn.get(item)?.sort(laterFirst) ?? []) next.push(each);
  }
  return ordered;
}

const baseOf = ({ origin }: Y.Item, store: Store) => origin && (Y.getItem(store, origin) as Y.Item);

/** What builds on the middle of joined writes comes after those that build on their end. */
const laterFirst = (a: Y.Item, b: Y.Item): number =>
  (a.origin?.clock ?? 0) - (b.origin?.clock ?? 0) || b.id.client - a.id.client || a.id.clock - b.id.clock;

/** The library joins removed writes that follow each other. Some that come later belong between them. */
function cutWhereOthersBelong(entries: Entries, store: Store): void {
  const cuts = new Map<Y.Item, Set<number>>();
  for (const latest of latestOf(entries)) {
    for (let item: Y.Item | null = latest; item; item = item.left) {
      const base: Y.Item | null = baseOf(item, store);
      const end = (item.origin?.clock ?? 0) + 1;
      if (!base || end === base.id.clock + base.length || item.id.client > base.id.client) continue;
      cuts.set(base, (cuts.get(base) ?? new Set()).add(end));
    }
  }
  for (const client of new Set(Array.from(cuts.keys(), ({ id }) => id.client))) {
    const structs = store.clients.get(client) ?? [];
    const cut = structs.map((struct) => {
      const ends = struct instanceof Y.Item && cuts.get(struct);
      return ends ? cutAt(struct, Float64Array.from(ends).sort()) : struct;
    });
    store.clients.set(client, cut.flat());
  }
}

/** Gives the pieces. The first one is the item itself. */
function cutAt(item: Y.Item, ends: Float64Array): readonly Y.Item[] {
  const { client, clock } = item.id;
  const { parent, parentSub, right } = item;
  const end = clock + item.length;
  const pieces = [item];
  ends.forEach((from, index) => {
    const length = (ends[index + 1] ?? end) - from;
    const left = pieces.at(-1) as Y.Item;
    const origin = Y.createID(client, from - 1);
    const piece = new Y.Item(
      Y.createID(client, from),
      left,
      origin,
      null,
      null,
      parent,
      parentSub,
      new Y.ContentDeleted(length),
    );
    piece.markDeleted();
    left.right = piece;
    pieces.push(piece);
  });
  const last = pieces.at(-1) as Y.Item;
  item.length = (ends[0] ?? end) - clock;
  item.content = new Y.ContentDeleted(item.length);
  last.right = right;
  if (right) right.left = last;
  else (parent as Y.AbstractType<unknown>)._map.set(parentSub as string, last);
  return pieces;
}
