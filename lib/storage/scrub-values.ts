import { isRecord } from '../check.ts';
import { parseJson } from '../parse-json.ts';
import type { KeyValueStore } from './key-value-store.ts';

/**
 * Removes from all records what names something that is gone, such as a room: records with it in their name, and what tells of it
 * in others. Gives the names of those that still do, in order.
 */
export function scrubStoredValues(
  store: KeyValueStore,
  forgotten: readonly string[],
  isSpared: (key: string) => boolean,
): readonly string[] {
  const isNamedIn = (text: string) => forgotten.some((each) => text.includes(each));
  const left: string[] = [];
  for (const key of store.keys()) {
    if (isSpared(key)) continue;
    if (isNamedIn(key)) {
      store.remove(key);
      continue;
    }
    const text = read(store, key);
    if (text === null || !isNamedIn(text)) continue;
    const { value, changed } = dropForgottenValues(parseJson(text), forgotten);
    const next = changed ? JSON.stringify(value) : text;
    if (changed) store.set(key, next);
    if (isNamedIn(next)) left.push(key);
  }
  return left.sort();
}

/** What cannot be opened can be read by nobody. */
function read(store: KeyValueStore, key: string): string | null {
  try {
    return store.get(key);
  } catch {
    return null;
  }
}

/**
 * Leaves out of lists what is forgotten, or an object that names it, and out of objects what stands under its name. A text in an
 * object stays: the rest may make no sense without it.
 */
function dropForgottenValues(
  value: unknown,
  forgotten: readonly string[],
): { readonly value: unknown; readonly changed: boolean } {
  const isForgotten = (each: unknown) => typeof each === 'string' && forgotten.includes(each);
  if (Array.isArray(value)) {
    const names = (item: unknown) => isForgotten(item) || (isRecord(item) && Object.values(item).some(isForgotten));
    const kept = value.filter((item) => !names(item)).map((item) => dropForgottenValues(item, forgotten));
    const changed = kept.length < value.length || kept.some((each) => each.changed);
    return { value: kept.map((each) => each.value), changed };
  }
  if (!isRecord(value)) return { value, changed: false };
  const entries = Object.entries(value);
  const kept = entries
    .filter(([name]) => !forgotten.some((each) => name.includes(each)))
    .map(([name, member]) => [name, dropForgottenValues(member, forgotten)] as const);
  const changed = kept.length < entries.length || kept.some(([, each]) => each.changed);
  return { value: Object.fromEntries(kept.map(([name, each]) => [name, each.value])), changed };
}
