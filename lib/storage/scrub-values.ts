import { isRecord } from '../check.ts';
import { parseJson } from '../parse-json.ts';
import type { KeyValueStore } from './key-value-store.ts';

/**
 * Removes every value that names something that is gone, such as a room: records with it in their name, and mentions in other
 * records. Returns the names of the records that still mention it, in order.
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

/** Nobody can read a record that does not open, so it counts as empty. */
function read(store: KeyValueStore, key: string): string | null {
  try {
    return store.get(key);
  } catch {
    return null;
  }
}

/**
 * Removes forgotten values, and objects that name one, from lists. In objects it removes the fields with such a name. A text in
 * an object stays, because the rest may make no sense without it.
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
