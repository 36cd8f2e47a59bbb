import { hasOnly, isRecord } from '../../check.ts';

/** The fields that a record may hold, and the check of each. */
export type Shape = Readonly<Record<string, (value: unknown) => boolean>>;

/** Whether the value has these fields and no others. */
export const hasShape = (value: unknown, required: Shape, optional: Shape = {}): boolean =>
  isRecord(value) &&
  hasOnly(value, [...Object.keys(required), ...Object.keys(optional)]) &&
  Object.entries(required).every(([name, fits]) => fits(value[name])) &&
  Object.entries(optional).every(([name, fits]) => value[name] === undefined || fits(value[name]));

export const listOf =
  (most: number, fits: (value: unknown) => boolean) =>
  (value: unknown): boolean =>
    Array.isArray(value) && value.length <= most && value.every(fits);

export const areDistinct = (values: readonly unknown[]): boolean => new Set(values).size === values.length;
