import { isRecord } from '../check.ts';

/** Returns the checked value, null when it is malformed, and undefined when an optional value is absent. */
export type Reader<Value> = (value: unknown) => Value | null;

type ValueOf<Read> = Read extends Reader<infer Value> ? Exclude<Value, null> : never;
type Fields = Readonly<Record<string, Reader<unknown>>>;
type OptionalName<Of extends Fields> = {
  [Name in keyof Of]: undefined extends ValueOf<Of[Name]> ? Name : never;
}[keyof Of];

/** The type that a table of readers produces. */
export type Shaped<Of extends Fields> = {
  readonly [Name in Exclude<keyof Of, OptionalName<Of>>]: ValueOf<Of[Name]>;
} & {
  readonly [Name in OptionalName<Of>]?: ValueOf<Of[Name]>;
};

/** Reads a record with these fields. Its other fields are left out. */
export const shape =
  <Of extends Fields>(fields: Of): Reader<Shaped<Of>> =>
  (value) => {
    if (!isRecord(value)) return null;
    const found: Record<string, unknown> = {};
    for (const [name, read] of Object.entries(fields)) {
      const field = read(value[name]);
      if (field === null) return null;
      if (field !== undefined) found[name] = field;
    }
    return found as Shaped<Of>;
  };

export const optional =
  <Value>(read: Reader<Value>): Reader<Value | undefined> =>
  (value) =>
    value === undefined ? undefined : read(value);

/** One malformed item makes the whole list invalid. */
export const listOf =
  <Value>(read: Reader<Value>, least: number, most: number): Reader<readonly Value[]> =>
  (value) => {
    if (!Array.isArray(value) || value.length < least || value.length > most) return null;
    const items = value.map(read);
    return items.includes(null) ? null : (items as Value[]);
  };

/** Leaves out malformed items, and all items after the first `most`. */
export const firstOf =
  <Value>(read: Reader<Value>, most: number): Reader<readonly Value[]> =>
  (value) =>
    Array.isArray(value) ? value.slice(0, most).flatMap((item) => read(item) ?? []) : null;

/** Reads a text that is not empty and has at most `most` UTF-16 code units. */
export const textOf =
  (most: number, pattern = /^/): Reader<string> =>
  (value) =>
    typeof value === 'string' && value !== '' && value.length <= most && pattern.test(value) ? value : null;

/** Reads a whole number that is not negative. */
export const readCount: Reader<number> = (value) =>
  Number.isSafeInteger(value) && Number(value) >= 0 ? Number(value) : null;

export const readFlag: Reader<boolean> = (value) => (typeof value === 'boolean' ? value : null);
