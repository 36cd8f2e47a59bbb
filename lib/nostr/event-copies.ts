import { wipe } from '../crypto/bytes.ts';
import type { Seconds } from '../flow/clock.ts';
import { parseJson } from '../parse-json.ts';
import { type Filter, type NostrEvent, readEvent, signEvent, tagValue } from './event.ts';
import { verifyEventUncached } from './event-verifier.ts';

/**
 * Many relays delete an event once it is 30 days old, or refuse it then, though it is the last word of an account. So a device that has it
 * also lets them keep a copy, and makes that anew each week. The copy is signed by a key of the device, because the account's signer might ask
 * the person. It proves nothing by itself: what counts is the account's signature on the events inside, and their own dates.
 */
export type CopyTerms = {
  readonly account: string;
  /** What the events are about: a reader asks for nothing else. */
  readonly subject: 'rooms' | 'boards' | 'calls' | 'inbox';
};

export const COPY_AGAIN_SECONDS: Seconds = 7 * 24 * 60 * 60;

const KIND = 30_078;
/** Relays that delete nothing by themselves can drop the copies of a device that is gone. */
const KEPT_SECONDS: Seconds = 60 * 24 * 60 * 60;
/** Many relays take events of 65,536 bytes, and some only half of that. A single event may be longer. */
const MOST_LENGTH = 30_000;
/** Anybody may write copies for an account. A device with 300 rooms makes 14. */
const MOST_COPIES = 100;

const labelOf = (subject: CopyTerms['subject']) => `quendle.copies.v1.${subject}`;

export const copiesFilter = ({ account, subject }: CopyTerms): Filter => ({
  kinds: [KIND],
  '#p': [account],
  '#l': [labelOf(subject)],
  limit: MOST_COPIES,
});

/** Packs the events into as few copies as relays take. They replace those that this key has signed before. Wipes the key. */
export function copyEvents(
  events: readonly NostrEvent[],
  { account, subject }: CopyTerms,
  secretKey: Uint8Array,
  now: Seconds,
): readonly NostrEvent[] {
  const label = labelOf(subject);
  const copies = inPacks(events).map((pack, index) => {
    const tags = [
      ['d', `${label}.${index}`],
      ['l', label],
      ['p', account],
      ['expiration', String(now + KEPT_SECONDS)],
    ];
    return signEvent({ kind: KIND, created_at: now, tags, content: JSON.stringify(pack) }, secretKey);
  });
  wipe(secretKey);
  return copies;
}

/** What a copy says to be events of the account, if it is one. None of them is checked. */
export function readCopy(copy: NostrEvent, { account, subject }: CopyTerms): readonly NostrEvent[] {
  if (copy.kind !== KIND || tagValue(copy, 'l') !== labelOf(subject)) return [];
  const events = parseJson(copy.content);
  return (Array.isArray(events) ? events : []).flatMap((value) => {
    const event = readEvent(value);
    return event?.pubkey === account ? event : [];
  });
}

/** The wanted events that a copy brings, if it is one. `isWanted` is asked before the signatures are checked, which takes long. */
export function eventsInCopy(
  copy: NostrEvent,
  terms: CopyTerms,
  isWanted: (event: NostrEvent) => boolean,
): readonly NostrEvent[] {
  const found: NostrEvent[] = [];
  for (const event of readCopy(copy, terms)) {
    if (!isWanted(event)) continue;
    // a stranger may have filled the copy, and each false signature would take a millisecond
    if (!verifyEventUncached(event)) break;
    found.push(event);
  }
  return found;
}

function inPacks(events: readonly NostrEvent[]): readonly (readonly NostrEvent[])[] {
  const packs: NostrEvent[][] = [];
  let length = Number.POSITIVE_INFINITY;
  for (const event of events) {
    // as it stands in the text of the copy, where each quotation mark takes two characters
    const added = JSON.stringify(JSON.stringify(event)).length;
    length += added;
    if (length > MOST_LENGTH) {
      packs.push([]);
      length = added;
    }
    packs.at(-1)?.push(event);
  }
  return packs;
}
