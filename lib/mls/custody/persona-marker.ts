/*
 * Checks the marker that lies beside a persona's record and decides how it may change.
 * `readMarker` turns a stored value into a marker or null, `mayFollow` judges an ordinary write,
 * and `supersededBy` makes the marker an installation leaves behind. The list of retired
 * installations is carried from marker to marker and grows in `supersededBy` alone.
 */
import { hasExactly, isHexKey, isRecord } from '../../check.ts';

/** Lies beside the record in the clear, and stays when the record or its key is gone. */
export type PersonaMarker = {
  readonly version: 1;
  readonly state: 'prepared' | 'genesis' | 'fenced' | 'superseded';
  readonly subject: string | null;
  readonly installation: string;
  readonly writer: string | null;
  readonly digest: string | null;
  /** Why it is fenced. */
  readonly reason: string | null;
  readonly retired: readonly RetiredInstallation[];
};

type RetiredInstallation = { readonly subject: string | null; readonly installation: string };

const MOST_RETIRED = 64;
const LONGEST_REASON = 128;
const FIELDS = ['version', 'state', 'subject', 'installation', 'writer', 'digest', 'reason', 'retired'];

/**
 * Gives back the same object, not a copy. A fenced marker must have a reason; an extra or missing
 * field makes the whole marker null.
 */
export function readMarker(value: unknown): PersonaMarker | null {
  if (!isRecord(value) || !hasExactly(value, FIELDS)) return null;
  const { version, state, subject, installation, writer, digest, reason, retired } = value;
  const isWhole =
    version === 1 &&
    ['prepared', 'genesis', 'fenced', 'superseded'].includes(String(state)) &&
    isHexKey(installation) &&
    [subject, writer, digest].every(isKeyOrNull) &&
    (reason === null ? state !== 'fenced' : isReason(reason)) &&
    Array.isArray(retired) &&
    retired.length <= MOST_RETIRED &&
    retired.every((each) => isRecord(each) && isKeyOrNull(each.subject) && isHexKey(each.installation));
  return isWhole ? (value as PersonaMarker) : null;
}

export const isReason = (value: unknown): value is string =>
  typeof value === 'string' && value !== '' && value.length <= LONGEST_REASON;

const isKeyOrNull = (value: unknown): boolean => value === null || isHexKey(value);

/** Whether one marker may take the place of the other. A fence is for good, and keeps its first reason. */
export function mayFollow(before: PersonaMarker, after: PersonaMarker): boolean {
  const isFenced = before.state === 'fenced';
  if (isFenced && (after.state !== 'fenced' || after.reason !== before.reason)) return false;
  if (!isSameText(before.retired, after.retired)) return false;
  // Until 'genesis', subject, writer and digest may still be filled in. From then on, and under a
  // fence, they are fixed.
  if (!isFenced && before.state !== 'genesis') return true;
  return before.subject === after.subject && before.writer === after.writer && before.digest === after.digest;
}

/** Its installation may never come back. */
export function supersededBy({ subject, installation, retired, ...marker }: PersonaMarker): PersonaMarker {
  // Takes out an earlier entry of the same installation, so that it is listed once. The new entry
  // goes last; with 64 others the oldest drops out, which keeps the list within what `readMarker`
  // accepts.
  const others = retired.filter((each) => each.installation !== installation);
  return {
    version: marker.version,
    state: 'superseded',
    subject,
    installation,
    writer: null,
    digest: null,
    reason: null,
    retired: [...others, { subject, installation }].slice(-MOST_RETIRED),
  };
}

/**
 * The order of fields counts: the same fields in another order are not the same text.
 */
export const isSameText = (one: unknown, other: unknown): boolean => JSON.stringify(one) === JSON.stringify(other);
