const MOST_VALUES = 16_384;
const DEEPEST = 16;
/** The limit for all texts and names together. */
const MOST_CHARACTERS = 1_048_576;
const NEVER_NAMES: readonly string[] = ['__proto__', 'constructor', 'prototype'];

/** A copy that the caller cannot change. Throws for data that is not plain, runs code when it is read, or is too large. */
export function assertBoundedPlainData<T>(value: T): T {
  let values = 0;
  let characters = 0;

  function count(text: string): string {
    characters += text.length;
    return characters <= MOST_CHARACTERS ? text : refuse();
  }

  function copy(item: unknown, depth: number): unknown {
    values += 1;
    if (values > MOST_VALUES || depth > DEEPEST) return refuse();
    if (item === null || item === undefined || typeof item === 'boolean' || Number.isFinite(item)) return item;
    if (typeof item === 'string') return count(item);
    if (typeof item !== 'object') return refuse();
    if (Array.isArray(item)) {
      if (item.length > MOST_VALUES) return refuse();
      return Array.from({ length: item.length }, (_, index) => copy(dataIn(item, String(index)), depth + 1));
    }
    if (!isPlain(item)) return refuse();
    const names = Object.getOwnPropertyNames(item);
    return Object.fromEntries(names.map((name) => [nameOf(name), copy(dataIn(item, name), depth + 1)]));
  }

  const nameOf = (name: string) => (NEVER_NAMES.includes(name) ? refuse() : count(name));

  return copy(value, 0) as T;
}

function refuse(): never {
  throw new Error('protocol input must be bounded plain data');
}

function dataIn(owner: object, name: string): unknown {
  const property = Object.getOwnPropertyDescriptor(owner, name);
  return property && 'value' in property ? property.value : refuse();
}

/** Also accepts objects of another window, which have that window's prototypes. */
function isPlain(item: object): boolean {
  const prototype: unknown = Object.getPrototypeOf(item);
  return prototype !== null && Object.getPrototypeOf(prototype) === null;
}
