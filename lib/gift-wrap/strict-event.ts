import { hasExactly, isHexKey, isRecord, isWholeNumber } from '../check.ts';
import { utf8 } from '../crypto/bytes.ts';
import type { Seconds } from '../flow/clock.ts';
import { type NostrEvent, readEvent } from '../nostr/event.ts';
import { type EventCheck, verifyEventUncached } from '../nostr/event-verifier.ts';

const FIELDS = ['id', 'pubkey', 'created_at', 'kind', 'tags', 'content', 'sig'];
/** In characters, and also in bytes of the whole event. */
const LONGEST_EVENT = 131_072;
const MOST_TAGS = 128;
const MOST_PARTS = 16;
const LONGEST_PART = 4096;
const LONGEST_TAGS = 16_384;

/** One layer of a private message. Its author is unknown, so it must be small and have no further fields. */
export function readStrictEvent(value: unknown, verify: EventCheck = verifyEventUncached): NostrEvent | null {
  if (!isRecord(value) || !hasExactly(value, FIELDS)) return null;
  const event = readEvent(value);
  if (!event || event.kind < 0 || event.created_at < 0 || !isSmall(event)) return null;
  return verify(event) ? event : null;
}

function isSmall(event: NostrEvent): boolean {
  const { tags, content } = event;
  if (content.length > LONGEST_EVENT || tags.length > MOST_TAGS) return false;
  const parts = tags.flat();
  return (
    tags.every((tag) => tag.length <= MOST_PARTS) &&
    parts.every((part) => part.length <= LONGEST_PART) &&
    parts.join('').length <= LONGEST_TAGS &&
    utf8(JSON.stringify(event)).length <= LONGEST_EVENT
  );
}

/** When the event expires. An end that cannot be read counts as past. */
export function endOf({ tags }: Pick<NostrEvent, 'tags'>): Seconds | undefined {
  const [tag, another] = tags.filter(([name]) => name === 'expiration');
  if (!tag) return undefined;
  const end = tag.length === 2 && /^\d{1,16}$/.test(tag[1] ?? '') ? Number(tag[1]) : 0;
  return another || !isWholeNumber(end) ? 0 : end;
}

export function isExpiredByTag(event: Pick<NostrEvent, 'tags'>, now: Seconds): boolean {
  const end = endOf(event);
  return end !== undefined && end <= now;
}

const SHORTEST_PAYLOAD_BYTES = 99;
const NIP44_VERSION = 2;

/** Whether the text looks like one that was encrypted with NIP-44. Only the holder of the key can tell more. */
export function isNip44Payload(text: unknown): text is string {
  if (typeof text !== 'string' || text.length > LONGEST_EVENT) return false;
  try {
    const bytes = atob(text);
    return bytes.length >= SHORTEST_PAYLOAD_BYTES && bytes.charCodeAt(0) === NIP44_VERSION;
  } catch {
    return false;
  }
}

/** The readers whom an event names, or null when one of them cannot be read. */
export function readersOf({ tags }: Pick<NostrEvent, 'tags'>): readonly string[] | null {
  const readers = tags.filter(([name]) => name === 'p').map(([, pubkey]) => pubkey);
  return readers.every(isHexKey) ? (readers as string[]) : null;
}
