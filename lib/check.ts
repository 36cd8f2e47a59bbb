/** A plain object, also one that comes from another window of the program. */
export function isRecord(value: unknown): value is Readonly<Record<string, unknown>> {
  if (typeof value !== 'object' || value === null) return false;
  const prototype = Object.getPrototypeOf(value);
  return prototype === null || Object.getPrototypeOf(prototype) === null;
}

/** Whether the object has no members but these. */
export const hasOnly = (value: object, names: readonly string[]): boolean =>
  Object.keys(value).every((name) => names.includes(name));

/** Whether the object has all these members and no others. */
export const hasExactly = (value: object, names: readonly string[]): boolean =>
  Object.keys(value).length === names.length && hasOnly(value, names);
