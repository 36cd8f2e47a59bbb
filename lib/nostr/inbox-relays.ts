import { isNewer, type NostrEvent, tagValue, type UnsignedEvent } from './event.ts';
import { verifyEventUncached } from './event-verifier.ts';
import { cleanRelayUrls } from './relay-url.ts';

/** The relays on which a person reads private messages (NIP-17), and those that they use for everything (NIP-65). */
export const INBOX_RELAYS_KIND = 10_050;
export const RELAY_LIST_KIND = 10_002;

const MOST_INBOX_RELAYS = 6;
/** Somebody whose one relay is gone could not be reached. */
const FEWEST_CONVERSATION_RELAYS = 2;

/** Clocks differ by as much. What lies further ahead would win over every later list. */
const AHEAD_SECONDS = 60;

/** What the person's newest inbox list names; nothing when none of the events is one, or it is over. `now` in whole seconds. */
export function inboxRelaysOf(events: readonly NostrEvent[], pubkey: string, now: number): readonly string[] {
  const list = newestOf(events, pubkey, INBOX_RELAYS_KIND, now);
  const end = list && tagValue(list, 'expiration');
  // one that cannot be read counts as over
  return end !== undefined && !(Number(end) > now) ? [] : relaysIn(list, ([name]) => name === 'relay');
}

/** Else the relays on which they read everything. */
export function inboxRelaysWithFallback(events: readonly NostrEvent[], pubkey: string, now: number): readonly string[] {
  const inbox = inboxRelaysOf(events, pubkey, now);
  if (inbox.length > 0) return inbox;
  const list = newestOf(events, pubkey, RELAY_LIST_KIND, now);
  return relaysIn(list, ([name, , use]) => name === 'r' && (use ?? 'read') === 'read');
}

/** To be signed by the person. Throws the sentence that is shown. */
export function inboxRelayListTemplate(relays: readonly string[], createdAt: number): UnsignedEvent {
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

/** Where two people write to each other: in turn a relay of theirs and one of mine, so that both lists are served. */
export function conversationRelays({ mine, theirs, fallback }: ConversationRelays): readonly string[] {
  const [own, other, others] = [mine, theirs, fallback].map(cleanRelayUrls) as [string[], string[], string[]];
  const inTurn = Array.from({ length: Math.max(own.length, other.length) }, (_, index) => [other[index], own[index]]);
  const chosen = new Set(inTurn.flat().filter((url) => url !== undefined));
  const wanted = chosen.size === 0 ? MOST_INBOX_RELAYS : FEWEST_CONVERSATION_RELAYS;
  for (const url of others) if (chosen.size < wanted) chosen.add(url);
  return [...chosen].slice(0, MOST_INBOX_RELAYS);
}

function newestOf(events: readonly NostrEvent[], pubkey: string, kind: number, now: number): NostrEvent | undefined {
  return events
    .filter((event) => event.kind === kind && event.pubkey === pubkey.toLowerCase())
    .filter(({ created_at }) => created_at <= now + AHEAD_SECONDS)
    .sort((a, b) => (isNewer(a, b) ? -1 : 1))
    .find(verifyEventUncached);
}

const relaysIn = (list: NostrEvent | undefined, counts: (tag: readonly string[]) => boolean): readonly string[] =>
  cleanRelayUrls(list?.tags.filter(counts).map(([, url]) => url) ?? []).slice(0, MOST_INBOX_RELAYS);
