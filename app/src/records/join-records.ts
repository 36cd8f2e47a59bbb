import { isRecord } from '../../../lib/check.ts';
import { parseJson } from '../../../lib/parse-json.ts';

/** The numbers by which the later of two records is found. */
const COUNTERS = ['epoch', 'openedAt'];

/**
 * Joins two texts of one record, which two windows may have written in two places. Nothing is lost: lists are joined, and of two
 * room keys the later one stays. Of all others, the one that is `known` does.
 */
export function joinRecords(known: string, other: string): string {
  const [one, two] = [parseJson(known), parseJson(other)];
  if (Array.isArray(one) && Array.isArray(two)) {
    const ids = new Set(one.map(idOf));
    return JSON.stringify([...one, ...two.filter((entry) => !ids.has(idOf(entry)))]);
  }
  const isLater = isRecord(one) && isRecord(two) && COUNTERS.some((name) => Number(two[name]) > Number(one[name]));
  return isLater ? other : known;
}

const idOf = (entry: unknown): string =>
  isRecord(entry) && typeof entry.id === 'string' ? entry.id : JSON.stringify(entry);
