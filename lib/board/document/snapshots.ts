import type * as Y from 'yjs';

type Held = { readonly parent: Held | null };

/** What was read of shared maps. Reading all cards anew would take longer than any change to one of them. */
const snapshots = new WeakMap<object, unknown>();

/** Gives a plain copy of a map: the same object until something is written in the map, or in one that it holds. */
export function snapshotOf<T extends object>(map: Y.Map<unknown>, read: () => T): T {
  const known = snapshots.get(map) as T | undefined;
  if (known) return known;
  const snapshot = read();
  snapshots.set(map, snapshot);
  return snapshot;
}

export function forgetSnapshots(written: Held): void {
  for (let map: Held | null = written; map; map = map.parent) snapshots.delete(map);
}
