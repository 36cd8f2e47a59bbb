/*
 * Holds the checks that claims and statuses share. `checkedEvent` bounds an unknown value in
 * shape, kind and size and verifies its signature; the tag helpers then read single tags and throw
 * when one occurs too often or has the wrong form.
 */
import { utf8 } from '../../../../lib/crypto/bytes.ts';
import { type NostrEvent, readEvent } from '../../../../lib/nostr/event.ts';
import { verifyEventUncached } from '../../../../lib/nostr/event-verifier.ts';

/** What people’s machines and their keepers say in public. Readers throw what is wrong with it. */

const MOST_TAGS = 128;
/**
 * Counts the tag's name as well as its values.
 */
const MOST_IN_TAG = 16;
const LONGEST_TEXT = 8192;
const LONGEST_EVENT = 32_768;
/** Clocks differ by as much. */
export const AHEAD_SECONDS = 300;

/**
 * Length in UTF-8 bytes: 'é' counts as 2.
 */
const bytesIn = (text: string) => utf8(text).length;

export function checkedEvent(value: unknown, kind: number): NostrEvent {
  if (!value) throw new Error('missing signed event');
  const event = readEvent(value);
  if (event?.kind !== kind) throw new Error('event shape');
  const isTag = (tag: readonly string[]) =>
    tag.length > 0 && tag.length <= MOST_IN_TAG && tag.every((text) => bytesIn(text) <= LONGEST_TEXT);
  if (event.tags.length > MOST_TAGS || !event.tags.every(isTag)) throw new Error('event tags');
  // Needed besides the limits per tag: 128 tags of 16 long texts would each pass and still be huge
  // together.
  if (bytesIn(JSON.stringify(event)) > LONGEST_EVENT) throw new Error('event too large');
  // Comes last, so the signature is computed only for events of bounded size.
  if (!verifyEventUncached(event)) throw new Error('event signature');
  return event;
}

/** The values of a tag that has to stand there once. */
export function onlyTag({ tags }: NostrEvent, name: string): readonly string[] {
  const found = tagAtMostOnce({ tags }, name);
  if (!found) throw new Error(`${name} must occur exactly once`);
  return found;
}

export function tagAtMostOnce({ tags }: Pick<NostrEvent, 'tags'>, name: string): readonly string[] | null {
  const found = tags.filter(([tag]) => tag === name);
  if (found.length > 1) throw new Error(`${name} must occur at most once`);
  // Gives the values without the name. An empty list means the tag is there without values; null
  // means it is absent.
  return found[0]?.slice(1) ?? null;
}

export function onlyValue(event: NostrEvent, name: string): string {
  const [value, ...more] = onlyTag(event, name);
  // An empty string is still a value and passes here; callers refuse it where it matters.
  if (value === undefined || more.length > 0) throw new Error(`${name} shape`);
  return value;
}

export const isLongerThan = (text: string, bytes: number): boolean => bytesIn(text) > bytes;
