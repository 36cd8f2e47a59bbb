import { isHexKey, isPositiveInteger, isWholeNumber } from '../../check.ts';
import type { Shape } from '../formats/shape.ts';

/** What the record of a group is made of. */

const LAST_COUNT = 2n ** 63n - 1n;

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
