import * as Y from 'yjs';
import { isFiniteNumber, isRecord } from '../../check.ts';
import { forgetSnapshots } from './snapshots.ts';

export type SharedMap = Y.Map<unknown>;

export const isSharedMap = (value: unknown): value is SharedMap => value instanceof Y.Map;

/**
 * Writes a value. All operations on a board go through here: text that was cut in the middle of an emoji would reach other devices in
 * another form.
 */
export function write(map: SharedMap, key: string, value: unknown): void {
  map.set(key.toWellFormed(), isSharedMap(value) ? value : wellFormed(value));
  forgetSnapshots(map);
}

function wellFormed(value: unknown): unknown {
  if (typeof value === 'string') return value.toWellFormed();
  if (Array.isArray(value)) return value.map(wellFormed);
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, wellFormed(member)]));
}

export function createSharedMap(fields: Readonly<Record<string, unknown>>): SharedMap {
  const map: SharedMap = new Y.Map();
  for (const [key, value] of Object.entries(fields)) write(map, key, value);
  return map;
}

/** The members of a set. The document keeps former members with the value `false`. */
export function membersOf(set: unknown): readonly string[] {
  const members: string[] = [];
  if (isSharedMap(set)) {
    set.forEach((value, member) => {
      if (value === true) members.push(member);
    });
  }
  return members;
}

/** The entries of a map that have not been removed. */
export function entriesOf(map: unknown): [id: string, entry: SharedMap][] {
  const entries: [string, SharedMap][] = [];
  if (isSharedMap(map)) {
    map.forEach((entry, id) => {
      if (isSharedMap(entry)) entries.push([id, entry]);
    });
  }
  return entries;
}

export function requireEntry(map: unknown, id: string, what: string): SharedMap {
  const entry = isSharedMap(map) ? map.get(id) : null;
  if (!isSharedMap(entry)) throw new Error(`no such ${what}: ${id}`);
  return entry;
}

/** A collection of a card, such as its labels. Other programs may have left it out. */
export function collectionOf(card: SharedMap, name: string): SharedMap {
  const known = card.get(name);
  if (isSharedMap(known)) return known;
  write(card, name, createSharedMap({}));
  return card.get(name) as SharedMap;
}

export function textOf(map: SharedMap, key: string): string {
  const value = map.get(key);
  return typeof value === 'string' ? value : '';
}

export function numberOf(map: SharedMap, key: string): number {
  const value = map.get(key);
  return isFiniteNumber(value) ? value : 0;
}
