import type { Seconds } from '../flow/clock.ts';
import { isNewer, type NostrEvent, tagValue, type UnsignedEvent } from './event.ts';
import { verifyEventUncached } from './event-verifier.ts';
import { cleanRelayUrls } from './relay-url.ts';

/** The relays on which a person reads private messages (NIP-17), and the general list of their relays (NIP-65). */
export const INBOX_RELAYS_KIND = 10_050;
export const RELAY_LIST_KIND = 10_002;

const MOST_INBOX_RELAYS = 6;
/** A person with a single relay could not be reached while that relay is gone. */
const FEWEST_CONVERSATION_RELAYS = 2;

/** Clocks may differ by this much. A list from further ahead would win over every later one. */
const AHEAD_SECONDS = 60;

/** The relays of the person's newest inbox list. Empty when there is no such list or it has expired. */
export function inboxRelaysOf(events: readonly NostrEvent[], pubkey: string, now: Seconds): readonly string[] {
  const list = newestOf(events, pubkey, INBOX_RELAYS_KIND, now);
  const end = list && tagValue(list, 'expiration');
  // an end that cannot be read counts as past
  return end !== undefined && !(Number(end) > now) ? [] : relaysIn(list, ([name]) => name === 'relay');
}

/** The person's inbox relays, or without an inbox list the relays that they read in general. */
export function inboxRelaysWithFallback(
  events: readonly NostrEvent[],
  pubkey: string,
  now: Seconds,
): readonly string[] {
  const inbox = inboxRelaysOf(events, pubkey, now);
  if (inbox.length > 0) return inbox;
  const list = newestOf(events, pubkey, RELAY_LIST_KIND, now);
  return relaysIn(list, ([name, , use]) => name === 'r' && (use ?? 'read') === 'read');
}

/** The list for the person to sign. Throws the sentence that is shown. */
export function inboxRelayListTemplate(relays: readonly string[], createdAt: Seconds): UnsignedEvent {
  const urls = cleanRelayUrls(relays);
  if (urls.length < relays.length) throw new Error('every relay must be a wss:// address');
  if (urls.length === 0) throw new Error('a DM relay list needs at least one relay');
  if (urls.length > MOST_INBOX_RELAYS) {
    throw new Error(`a DM relay list can name at most ${MOST_INBOX_RELAYS} relays`);
  }
  return { kind: INBOX_RELAYS_KIND, created_at: createdAt, tags: urls.map((url) => ['relay', url]), content: '' };
}

export type ConversationRelays = {
  readonly mine: readonly string[];
  readonly theirs: readonly string[];
  readonly fallback: readonly string[];
};

/** The relays on which two people write to each other: alternately one of theirs and one of mine, so that both lists are used. */
export function conversationRelays({ mine, theirs, fallback }: ConversationRelays): readonly string[] {
  const [own, other, others] = [mine, theirs, fallback].map(cleanRelayUrls) as [string[], string[], string[]];
  const inTurn = Array.from({ length: Math.max(own.length, other.length) }, (_, index) => [other[index], own[index]]);
  const chosen = new Set(inTurn.flat().filter((url) => url !== undefined));
  const wanted = chosen.size === 0 ? MOST_INBOX_RELAYS : FEWEST_CONVERSATION_RELAYS;
  for (const url of others) if (chosen.size < wanted) chosen.add(url);
  return [...chosen].slice(0, MOST_INBOX_RELAYS);
}

function newestOf(events: readonly NostrEvent[], pubkey: string, kind: number, now: Seconds): NostrEvent | undefined {
  return events
    .filter((event) => event.kind === kind && event.pubkey === pubkey.toLowerCase())
    .filter(({ created_at }) => created_at <= now + AHEAD_SECONDS)
    .sort((a, b) => (isNewer(a, b) ? -1 : 1))
    .find(verifyEventUncached);
}

const relaysIn = (list: NostrEvent | undefined, counts: (tag: readonly string[]) => boolean): readonly string[] =>
  cleanRelayUrls(list?.tags.filter(counts).map(([, url]) => url) ?? []).slice(0, MOST_INBOX_RELAYS);
