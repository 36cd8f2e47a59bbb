import * as Y from 'yjs';
import { writesAfter } from '../document/writes-after.ts';
import { listOf } from '../receive/struct-graph.ts';
import type { Plain } from '../store/plain.ts';
import type { ClockId } from '../store/received-rows.ts';

/** Something that this device wrote, to be written once more under another client id. */
export type ReplayIntent = {
  readonly source: ClockId;
  /** The way to the map: one of the board's maps, and the keys from there. */
  readonly path: readonly string[];
  readonly key: string;
  readonly value: IntentValue;
  /** Others know another edit of this device by the same place in its history. */
  readonly isReused?: true;
};

export type IntentValue =
  | { readonly kind: 'any'; readonly value: Plain }
  /** Pairs, since a member can choose any keys. */
  | { readonly kind: 'map'; readonly entries: readonly (readonly [key: string, value: IntentValue])[] };

/** An edit of this device as it is kept. */
export type KeptEdit = { readonly k: number; readonly clientId: number; readonly bytes: Uint8Array };

export type IntentSource = {
  /** The document as it was, with all that this device wrote. */
  readonly old: Y.Doc;
  /** What takes its place. */
  readonly current: Y.Doc;
  /** The edits in the order in which they were made. */
  readonly edits: readonly KeptEdit[];
  /** What others wrote there does not count any more. */
  isDead(id: ClockId): boolean;
  isReused?(id: ClockId): boolean;
};

type Written = { readonly k: number; readonly item: Y.Item };
/** A map: one of the board's own by its name, any other by the item that holds it. */
type Container = string | ClockId;
type Place = { readonly container: Container; readonly key: string };
type Entry = Place & { readonly written: Written };

const MOST_STEPS = 4096;
const MAX_DEPTH = 64;

/** Finds out which of its own edits a device has to make again. Of each field it is the last one, unless others wrote over it. */
export function collectReplayIntents(source: IntentSource): {
  readonly intents: readonly ReplayIntent[];
  /** How many edits can't be made again. */
  readonly unrestorable: number;
} {
  const { old, current, edits, isDead, isReused = () => false } = source;
  const own = readItems(edits);
  const isCovered = (id: ClockId) => !isReused(id) && isHeld(current, id);

  function placeOf(id: ClockId): Place | null {
    let at = id;
    for (let step = 0; step < MOST_STEPS; step++) {
      const item = itemAt(old, at) ?? itemAt(current, at);
      if (item) return item.parentSub === null ? null : { container: containerOf(item), key: item.parentSub };
      const kept = own.get(textOf(at))?.item;
      if (!kept) return null;
      // an edit that names what it writes over does not name the place again
      const { parent, parentSub: key, origin } = kept as { parent: unknown } & Y.Item;
      if (key !== null && (typeof parent === 'string' || parent instanceof Y.ID)) return { container: parent, key };
      if (!origin) return null;
      at = origin;
    }
    return null;
  }

  function pathTo(container: Container): readonly string[] | null {
    const keys: string[] = [];
    let at = container;
    while (typeof at !== 'string') {
      const place = placeOf(at);
      if (!place || keys.length === MAX_DEPTH) return null;
      keys.push(place.key);
      at = place.container;
    }
    return [at, ...keys.reverse()];
  }

  function isReplaced(id: ClockId): boolean {
    if (!itemAt(old, id)) return false;
    for (const next of writesAfter(old, id)) if (own.has(textOf(next)) || !isDead(next)) return true;
    return false;
  }

  /** The library keeps no contents of a map that was replaced. */
  const isForgotten = (id: ClockId) => isHeld(old, id) && !itemAt(old, id);

  /** A map that holds it was itself replaced. */
  function isGone(container: Container): boolean {
    let at = container;
    for (let depth = 0; typeof at !== 'string' && depth < MAX_DEPTH; depth++) {
      const place = placeOf(at);
      if (isReplaced(at) || (!place && isForgotten(at))) return true;
      if (!place) return false;
      at = place.container;
    }
    return false;
  }

  const entries = new Map<string, Entry>();
  let unrestorable = 0;
  for (const written of own.values()) {
    const { id } = written.item;
    const place = isHeld(old, id) ? placeOf(id) : null;
    if (!place) {
      if (!isCovered(id) && !isForgotten(id)) unrestorable += 1;
      continue;
    }
    const mark = JSON.stringify([markOf(place.container), place.key]);
    const known = entries.get(mark)?.written;
    if (!known || isLater(written, known)) entries.set(mark, { ...place, written });
  }

  const within = new Map<string, Entry[]>();
  for (const entry of entries.values()) listOf(within, markOf(entry.container)).push(entry);

  function readValue({ item }: Written, depth = 0): IntentValue | null {
    const { content } = item;
    if (content instanceof Y.ContentAny && content.arr.length === 1) return { kind: 'any', value: content.arr[0] };
    if (!(content instanceof Y.ContentType && content.type instanceof Y.Map) || depth === MAX_DEPTH) return null;
    const values: (readonly [string, IntentValue])[] = [];
    for (const { key, written } of within.get(textOf(item.id)) ?? []) {
      if (isReplaced(written.item.id)) continue;
      const value = readValue(written, depth + 1);
      if (!value) return null;
      values.push([key, value]);
    }
    return { kind: 'map', entries: values };
  }

  const found: { readonly written: Written; readonly intent: ReplayIntent }[] = [];
  for (const { container, key, written } of entries.values()) {
    const { id } = written.item;
    const isInOwnMap = typeof container !== 'string' && own.has(textOf(container)) && !isCovered(container);
    // what lies in a map that is made again comes with that
    if (isCovered(id) || isInOwnMap || isReplaced(id) || isGone(container)) continue;
    const [path, value] = [pathTo(container), readValue(written)];
    if (!path || !value) {
      unrestorable += 1;
      continue;
    }
    const source = { client: id.client, clock: id.clock };
    found.push({ written, intent: { source, path, key, value, ...(isReused(id) && { isReused: true }) } });
  }
  found.sort((a, b) => (isLater(a.written, b.written) ? 1 : -1));
  return { intents: found.map(({ intent }) => intent), unrestorable };
}

function readItems(edits: readonly KeptEdit[]): ReadonlyMap<string, Written> {
  const items = new Map<string, Written>();
  for (const { k, clientId, bytes } of edits) {
    for (const item of Y.decodeUpdate(bytes).structs) {
      if (item instanceof Y.Item && item.length === 1 && item.id.client === clientId) {
        items.set(textOf(item.id), { k, item });
      }
    }
  }
  return items;
}

export const isHeld = ({ store }: Y.Doc, { client, clock }: ClockId): boolean => clock < Y.getState(store, client);

/** Null for what the document has not, or no longer. */
export function itemAt(doc: Y.Doc, id: ClockId): Y.Item | null {
  if (!isHeld(doc, id)) return null;
  const item: unknown = Y.getItem(doc.store, Y.createID(id.client, id.clock));
  return item instanceof Y.Item ? item : null;
}

function containerOf({ parent }: Y.Item): Container {
  const map = parent as Y.AbstractType<unknown>;
  return map._item?.id ?? Y.findRootTypeKey(map);
}

const isLater = (a: Written, b: Written) => (a.k - b.k || a.item.id.clock - b.item.id.clock) > 0;

const textOf = ({ client, clock }: ClockId) => `${client}:${clock}`;

const markOf = (container: Container) => (typeof container === 'string' ? container : textOf(container));
