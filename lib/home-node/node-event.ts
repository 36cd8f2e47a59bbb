import { hasExactly, hasOnly, isRecord } from '../check.ts';
import { utf8 } from '../crypto/bytes.ts';
import type { Seconds } from '../flow/clock.ts';
import { type NostrEvent, readEvent } from '../nostr/event.ts';
import { signatureMemory } from '../nostr/event-verifier.ts';
import { parseJson } from '../parse-json.ts';

/** The parts that all events of home nodes share. */

export const DESCRIPTOR_KIND = 27542;
export const CLOSURE_KIND = 27543;
export const RECEIPT_KIND = 27544;

/** By how many seconds the clock of another device may be ahead. */
export const AHEAD_SECONDS = 30;
export const MONTH_SECONDS = 30 * 24 * 60 * 60;

export const INVALID_EVIDENCE = 'invalid node room evidence';

const LONGEST_EVENT = 65_536;
const MOST_TAGS = 16;
const MOST_FIELDS = 4;
const LONGEST_FIELD = 512;
const EVENT_FIELDS = ['id', 'pubkey', 'sig', 'kind', 'created_at', 'content', 'tags'];

/** A room's descriptor is read again and again with its link. */
const hasValidSignature = signatureMemory(256);

/** A valid event of at most `limit` bytes with a correct signature. */
export function readNodeEvent(value: unknown, limit = LONGEST_EVENT): NostrEvent | null {
  const event = isRecord(value) && hasExactly(value, EVENT_FIELDS) ? readEvent(value) : null;
  if (!event || event.kind < 0 || event.created_at < 0 || event.content.length > limit) return null;
  if (event.tags.length > MOST_TAGS || !event.tags.every(isShortTag)) return null;
  return utf8(JSON.stringify(event)).length <= limit && hasValidSignature(event) ? event : null;
}

const isShortTag = (tag: readonly string[]) =>
  tag.length >= 1 && tag.length <= MOST_FIELDS && tag.every((field) => field.length <= LONGEST_FIELD);

/** The value of a tag that occurs exactly once, with a single value. */
export function soleTag({ tags }: Pick<NostrEvent, 'tags'>, name: string): string | undefined {
  const [tag, ...more] = tags.filter(([each]) => each === name);
  return tag?.length === 2 && more.length === 0 ? tag[1] : undefined;
}

/** A JSON object in its canonical form, with all fields of `required` and none besides those of `optional`. */
export function readCanonical(
  text: string,
  required: readonly string[],
  optional: readonly string[] = [],
): Readonly<Record<string, unknown>> | null {
  const value = parseJson(text);
  if (!isRecord(value) || JSON.stringify(value) !== text) return null;
  return required.every((name) => Object.hasOwn(value, name)) && hasOnly(value, [...required, ...optional])
    ? value
    : null;
}

/** The time in an expiration tag, which has only one valid spelling. */
export const readSeconds = (text = ''): Seconds | null => (/^[1-9]\d{0,14}$/.test(text) ? Number(text) : null);

export const isOperation = (value: unknown): value is string =>
  typeof value === 'string' && /^[0-9a-f]{32}$/.test(value);

export const isToken = (value: unknown): value is string => typeof value === 'string' && /^[\w-]{43}$/.test(value);
