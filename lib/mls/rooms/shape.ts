import { hasOnly, isHexKey, isPositiveInteger, isRecord, isWholeNumber } from '../../check.ts';

/** What a group's record may hold: by name, the check of each field. */
export type Shape = Readonly<Record<string, (value: unknown) => boolean>>;

const LAST_COUNT = 2n ** 63n - 1n;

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

/** Numbers of 64 bits stand in records as decimal text. */
export const isCount = (value: unknown): value is string =>
  typeof value === 'string' && /^(?:0|[1-9]\d{0,18})$/.test(value) && BigInt(value) <= LAST_COUNT;

export const isAttempt = (value: unknown): value is number =>
  isWholeNumber(value) && value >= 0 && value <= 0xffff_ffff;

export const isRoomName = (value: unknown): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= 120;

export const PACKAGE_ROUTE: Shape = {
  expiresAt: isPositiveInteger,
  homeBox: isHexKey,
  leafId: isHexKey,
  packageId: isHexKey,
  welcomeMailbox: isHexKey,
};
