import * as Y from 'yjs';
import { isSharedMap, type SharedMap } from '../document/shared-map.ts';
import { BOARD_MAPS } from '../document/update-shape.ts';
import { createMendingClientId } from '../encoding/person-client-id.ts';

/*
 * Any member can send a whole board, or write under the id of another member's window. Devices keep what they have first heard under an id,
 * so from then on two of them may read other words in the same place, and no later change would tell them.
 */

/** A column, a label, a card or another entry that two copies of a board show differently. */
export type Difference = {
  readonly map: string;
  readonly key: string;
  /** Whether the first copy counts, or only has more or less than the second. */
  readonly canMend: boolean;
};

/** `isSure` tells whether this device knows that its own words are right where they were written under that id. */
export function compareBoards(own: Y.Doc, other: Y.Doc, isSure: (client: number) => boolean): readonly Difference[] {
  const found: Difference[] = [];
  for (const map of BOARD_MAPS) {
    const [a, b] = [own.getMap(map), other.getMap(map)];
    for (const key of keysOf(a, b)) {
      const canMend = compareEntries(a, b, key, isSure);
      if (canMend !== null) found.push({ map, key, canMend });
    }
  }
  return found;
}

/** Gives null for entries that say the same. */
function compareEntries(own: SharedMap, other: SharedMap, key: string, isSure: (client: number) => boolean) {
  let hasGaps = false;
  let isUnsure = false;
  // maps that lie in these are added on the way
  const places = [{ own, other, key }];
  for (const place of places) {
    const [a, b] = [place.own.get(place.key), place.other.get(place.key)];
    if (isSharedMap(a) && isSharedMap(b)) {
      for (const inner of keysOf(a, b)) places.push({ own: a, other: b, key: inner });
    } else if (a === undefined || b === undefined) hasGaps = true;
    else if (!isSameValue(a, b)) {
      const client = place.own._map.get(place.key)?.id.client;
      if (client !== undefined && isSure(client)) return true;
      isUnsure = true;
    }
  }
  return isUnsure ? false : hasGaps || null;
}

/**
 * Writes entries anew, as the first copy shows them and with what only the second has. Devices may have different things on the board, so
 * the update refers to nothing there, as long as there is an id above all others.
 */
export function writeAnew(entries: readonly Pick<Difference, 'map' | 'key'>[], own: Y.Doc, other: Y.Doc): Uint8Array {
  let highest = 0;
  for (const { map, key } of entries) {
    highest = Math.max(highest, highestId(own.getMap(map), key), highestId(other.getMap(map), key));
  }
  const idAbove = createMendingClientId(highest);
  const doc = new Y.Doc();
  // without one, the words build on what stands there, as when a person writes
  if (idAbove === null) Y.applyUpdate(doc, Y.encodeStateAsUpdate(own));
  doc.clientID = idAbove ?? (createMendingClientId() as number);
  type Place = { into: SharedMap; key: string; a: SharedMap | null; b: SharedMap | null };
  doc.transact(() => {
    const places: Place[] = entries.map(({ map, key }) => ({
      into: doc.getMap(map),
      key,
      a: own.getMap(map),
      b: other.getMap(map),
    }));
    for (const { into, key, a, b } of places) {
      const [inA, inB] = [a?.get(key), b?.get(key)];
      const value = inA === undefined ? inB : inA;
      if (!isSharedMap(value)) {
        into.set(key, value);
        continue;
      }
      const map: SharedMap = into.set(key, new Y.Map());
      const next = { into: map, a: isSharedMap(inA) ? inA : null, b: isSharedMap(inB) ? inB : null };
      for (const inner of keysOf(next.a, next.b)) places.push({ ...next, key: inner });
    }
  });
  return Y.encodeStateAsUpdate(doc, idAbove === null ? Y.encodeStateVector(own) : undefined);
}

/** Of all under which the entry was ever written. */
function highestId(map: SharedMap, key: string): number {
  let highest = 0;
  for (let item = map._map.get(key) ?? null; item; item = item.left) highest = Math.max(highest, item.id.client);
  return highest;
}

function keysOf(a: SharedMap | null, b: SharedMap | null): ReadonlySet<string> {
  const keys = new Set<string>();
  for (const map of [a, b]) map?.forEach((_, key) => void keys.add(key));
  return keys;
}

function isSameValue(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  const arePlain = typeof a === 'object' && typeof b === 'object' && !isSharedMap(a) && !isSharedMap(b);
  return arePlain && JSON.stringify(a) === JSON.stringify(b);
}
