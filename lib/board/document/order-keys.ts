/**
 * Something with a place in a list. `order` is a text of digits, read as a decimal fraction, so there is always room between two places.
 * Two devices may choose the same place at the same time; then the ids decide the order.
 */
export type Ordered = { readonly id: string; readonly order: string };

/** The key for an element that comes in, and new keys for the elements that left no room before it. */
export type Room = { readonly order: string; readonly moved: readonly Ordered[] };

/** From this length on, a key behind the last one no longer grows by a digit each time. */
const LONG_KEY = 32;

/** A longer key is no honest one, or lies where cards were put between cards hundreds of times. Each key beside it would be as long. */
const LONGEST_KEY = 256;

/** The number of digits that count up in long keys. Eight are never used up. */
const COUNTING_DIGITS = 8;

export const compareTexts = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0);

export const byOrder = (a: Ordered, b: Ordered): number => compareTexts(a.order, b.order) || compareTexts(a.id, b.id);

export const isOrderKey = (key: string): boolean => /^\d*$/.test(key);

export function generateKeyBetween(a: string | null, b: string | null): string {
  for (const [name, key] of Object.entries({ a, b })) {
    if (key !== null && !isOrderKey(key)) {
      throw new Error(`${name} must contain only ASCII digits 0-9, got ${JSON.stringify(key)}`);
    }
  }
  if (b === null) return a === null ? '5' : keyAfter(a);
  if ((a !== null && a >= b) || fraction(a) === fraction(b)) {
    throw new Error(`generateKeyBetween: a (${JSON.stringify(a)}) must sort before b (${JSON.stringify(b)})`);
  }
  let digits = Math.max(a?.length ?? 0, b.length);
  let [low, high] = [a ?? '', b].map((key) => BigInt(key.padEnd(digits, '0'))) as [bigint, bigint];
  while (high - low < 2n) {
    digits += 1;
    low *= 10n;
    high *= 10n;
  }
  return withoutLastZeros(((low + high) / 2n).toString().padStart(digits, '0'));
}

/** Makes the key for a place between two elements of the list. */
export function makeRoom(list: readonly Ordered[], before: Ordered | undefined, after: Ordered | undefined): Room {
  if (isTooLong(before) || isTooLong(after)) return makeShortRoom(list, before, after);
  const isFull = after && fraction(before?.order) === fraction(after.order) && (!before || byOrder(before, after) < 0);
  if (!isFull) return { order: generateKeyBetween(before?.order ?? null, after?.order ?? null), moved: [] };
  const later = list.filter((each) => byOrder(each, after) >= 0).sort(byOrder);
  const free = later.findIndex((each) => fraction(each.order) !== fraction(after.order));
  const stuck = free < 0 ? later : later.slice(0, free);
  const keys = spreadKeys(before?.order ?? null, later[free]?.order ?? null, stuck.length + 1);
  return {
    order: keys[0] as string,
    moved: stuck.map(({ id }, index) => ({ id, order: keys[index + 1] as string })),
  };
}

/** Gives short keys to the elements with too long ones around the place as well. Other programs sort by what stands there, so they move. */
function makeShortRoom(list: readonly Ordered[], before: Ordered | undefined, after: Ordered | undefined): Room {
  const sorted = list.toSorted(byOrder);
  const place = before ? sorted.indexOf(before) + 1 : sorted.indexOf(after as Ordered);
  const first = sorted.findLastIndex((each, index) => index < place && !isTooLong(each)) + 1;
  const next = sorted.findIndex((each, index) => index >= place && !isTooLong(each));
  const long = sorted.slice(first, next < 0 ? undefined : next);
  const keys = spreadKeys(sorted[first - 1]?.order ?? null, sorted[next]?.order ?? null, long.length + 1);
  const [order = ''] = keys.splice(place - first, 1);
  return { order, moved: long.map(({ id }, index) => ({ id, order: keys[index] as string })) };
}

const isTooLong = (element: Ordered | undefined): boolean =>
  element !== undefined && element.order.length > LONGEST_KEY;

export function makeRoomAtEnd(list: readonly Ordered[]): Room {
  const last = list.reduce<Ordered | undefined>((a, b) => (a && byOrder(a, b) > 0 ? a : b), undefined);
  return makeRoom(list, last, undefined);
}

function keyAfter(key: string): string {
  if (key.length < LONG_KEY) return `${key}5`;
  const nines = (/^9*/.exec(key) as RegExpExecArray)[0].length;
  const counting = key.slice(0, nines + COUNTING_DIGITS).padEnd(nines + COUNTING_DIGITS, '0');
  return withoutLastZeros(String(BigInt(counting) + 1n).padStart(counting.length, '0'));
}

/** Chooses keys by halving the room again and again, which keeps them short. */
function spreadKeys(a: string | null, b: string | null, count: number): string[] {
  if (count === 0) return [];
  const middle = generateKeyBetween(a, b);
  const half = Math.floor((count - 1) / 2);
  return [...spreadKeys(a, middle, half), middle, ...spreadKeys(middle, b, count - 1 - half)];
}

const withoutLastZeros = (key: string): string => key.replace(/0+$/, '') || '0';

/** A key without its last zeros: keys that differ only in these leave no room between them. */
const fraction = (key: string | null | undefined): string => withoutLastZeros(key ?? '');
