import { hasExactly, isHexKey, isRecord } from '../../check.ts';
import { utf8 } from '../../crypto/bytes.ts';
import { type Clock, nowSeconds, pause } from '../../flow/clock.ts';
import { isNewer, isSameTags, type NostrEvent, readEvent, tagValue } from '../../nostr/event.ts';
import { COPY_AGAIN_SECONDS, copiesFilter, eventsInCopy } from '../../nostr/event-copies.ts';
import { verifyEventUncached } from '../../nostr/event-verifier.ts';
import { parseJson } from '../../parse-json.ts';
import { assertCompleteStoredQuery, type StoredQuery, type StoredQueryOutcome } from '../../session/kit.ts';
import { isAhead } from '../encoding/clock-skew.ts';

/** Tells a person's devices where the list of their boards lies. Each new one replaces the one before. */
export const STASH_MANIFEST_KIND = 30_819;

export type StashManifest = {
  readonly v: 2;
  /** Sealed to the person. */
  readonly wrappedVaultKey: string;
  /** Sealed with that key. */
  readonly entries: string;
};

/** Remembers since when relays have not answered, in whole seconds, from one start to the next. */
export type RelaySilence = {
  load(): Promise<ReadonlyMap<string, number>>;
  save(silentSince: ReadonlyMap<string, number>): Promise<void>;
};

export type ManifestRead = {
  readonly person: string;
  readonly query: StoredQuery;
  readonly clock: Clock;
  readonly signal?: AbortSignal | undefined;
  /** What this device saw last. Nothing older is taken. */
  readonly previous?: NostrEvent | null | undefined;
  /** Gives that back to the relays that have answered without it. Tells the ids of the copies that it has made of it. */
  giveBack(event: NostrEvent, found: FoundManifests): Promise<readonly string[]>;
  /** Without it, every relay has to answer. */
  readonly silence?: RelaySilence;
};

export type FoundManifests = {
  /** The newest one. Relays may have only a copy of it. */
  readonly event: NostrEvent | null;
  readonly sources: StoredQueryOutcome;
  /** The manifest that each relay gave. One that was away may still hold an older one. */
  readonly held: ReadonlyMap<string, NostrEvent>;
};

export type NewestManifest = FoundManifests & { readonly doc: StashManifest | null };

/** A relay may hold a newer manifest than the others. It is asked again until it answers, or no longer counts. */
export class SilentRelayError extends Error {
  override readonly name = 'SilentRelayError';
}

const APP = 'plosket';
const MOST_MANIFEST_BYTES = 1_048_576;
/** A relay that has been silent for so long must not keep a person from their boards. Edits wait as long for it. */
const GONE_AFTER_SECONDS = 120;
/** Some relays answer the same question from memory for a second. */
const ASK_AGAIN_MS = 1_100;

/** A copy of the event if it is a manifest of that person, else null. Throws the fault of a manifest that cannot be used. */
export function checkStashManifestCandidate(value: unknown, person: string): NostrEvent | null {
  const event = readEvent(value);
  if (event?.pubkey !== person || event.kind !== STASH_MANIFEST_KIND || tagValue(event, 'd') !== APP) return null;
  if (event.content.length > MOST_MANIFEST_BYTES || utf8(JSON.stringify(event)).length > MOST_MANIFEST_BYTES) {
    throw new Error('Stash manifest candidate exceeds its bound');
  }
  if (!verifyEventUncached(event)) return null;
  if (event.created_at < 0) throw new Error('Authenticated stash manifest has an unsupported timestamp');
  return event;
}

export function parseStashManifest({ tags, content }: NostrEvent): StashManifest {
  if (!isSameTags(tags, [['d', APP]])) {
    throw new Error('Authenticated stash manifest has unsupported tags');
  }
  const doc = parseJson(content);
  if (isRecord(doc) && hasExactly(doc, ['entries', 'v', 'wrappedVaultKey']) && doc.v === 2) {
    const { entries, wrappedVaultKey } = doc;
    if (isText(entries) && isText(wrappedVaultKey)) return { v: 2, wrappedVaultKey, entries };
  }
  throw new Error('Authenticated stash manifest is malformed');
}

/** For a manifest that this device has kept, or is about to send. */
export function checkRetainedStashManifest(value: unknown, person: string): NostrEvent {
  checkPerson(person);
  const event = checkStashManifestCandidate(value, person);
  if (!event) throw new Error('Invalid retained stash manifest');
  parseStashManifest(event);
  return event;
}

/** Reads where the person's list of boards lies now. Throws unless it is certain that no relay holds back a newer manifest. */
export async function readNewestStashManifest(read: ManifestRead): Promise<NewestManifest> {
  const { person, clock, signal, giveBack } = read;
  checkPerson(person);
  const previous = read.previous ? checkRetainedStashManifest(read.previous, person) : null;
  const isOutdated = ({ event }: FoundManifests) => previous !== null && (!event || isNewer(previous, event));

  let found = await ask(read);
  if (previous && isOutdated(found)) {
    // relays clean up: only one that has the latest again, and still gives another, hides something
    const copies = await giveBack(previous, found);
    found = await ask(read, copies);
    if (isOutdated(found)) {
      await pause(clock, ASK_AGAIN_MS);
      signal?.throwIfAborted();
      found = await ask(read, copies);
    }
  }
  if (isOutdated(found)) throw new Error('Stash manifest rollback or withholding detected');
  const { event } = found;
  if (event && isAhead(event.created_at, nowSeconds(clock))) {
    throw new Error('Stash manifest is ahead of the local clock');
  }
  return { ...found, doc: event && parseStashManifest(event) };
}

async function ask(read: ManifestRead, ownCopies: readonly string[] = []): Promise<FoundManifests> {
  const { person, query, clock, signal, silence } = read;
  const held = new Map<string, NostrEvent>();
  const take = (event: NostrEvent, source?: string) => {
    if (!source) throw new Error('Stash query event has no transport source');
    const candidate = checkStashManifestCandidate(event, person);
    const before = held.get(source);
    if (candidate && (!before || isNewer(candidate, before))) held.set(source, candidate);
  };
  const filter = { kinds: [STASH_MANIFEST_KIND], authors: [person], '#d': [APP] };
  const outcome: unknown = await query([filter], take, signal);
  assertCompleteStoredQuery(outcome);
  const { queried, eosed, unavailable } = outcome;
  const gone = await findGone(outcome, nowSeconds(clock), silence);
  if (!unavailable.every((relay) => gone.has(relay))) throw new SilentRelayError('Stash manifest query is incomplete');
  const given = newestOf([...held.values()]);
  // another relay may have deleted a newer one for its age
  const mayBeOutdated = !given || nowSeconds(clock) - given.created_at >= COPY_AGAIN_SECONDS;
  const event = mayBeOutdated ? await findInCopies(read, given, ownCopies) : given;
  return { event, held, sources: { queried: [...queried], eosed: [...eosed], unavailable: [...unavailable] } };
}

/** Gives the newest manifest of which relays have a copy, if it is newer than the one that they gave. */
async function findInCopies(
  { person, query, signal }: ManifestRead,
  given: NostrEvent | null,
  ownCopies: readonly string[],
): Promise<NostrEvent | null> {
  const terms = { account: person, subject: 'boards' } as const;
  let newest = given;
  const isNews = (event: NostrEvent) =>
    event.kind === STASH_MANIFEST_KIND && tagValue(event, 'd') === APP && (!newest || isNewer(event, newest));
  const take = (copy: NostrEvent) => {
    newest = newestOf(eventsInCopy(copy, terms, isNews)) ?? newest;
  };
  // strangers may have made more copies than relays are asked for
  const own = ownCopies.length > 0 ? [{ ids: ownCopies }] : [];
  await query([copiesFilter(terms), ...own], take, signal);
  return newest && checkStashManifestCandidate(newest, person);
}

const newestOf = (events: readonly NostrEvent[]): NostrEvent | null =>
  events.reduce<NostrEvent | null>((newest, each) => (newest && !isNewer(each, newest) ? newest : each), null);

/** The relays that no longer count. Called only when another one has answered: else it may be this device that is cut off. */
async function findGone(
  { eosed, unavailable }: StoredQueryOutcome,
  now: number,
  silence: RelaySilence | undefined,
): Promise<ReadonlySet<string>> {
  if (!silence) return new Set();
  const before = await silence.load();
  const silentSince = new Map(before);
  for (const relay of eosed) silentSince.delete(relay);
  for (const relay of unavailable) silentSince.set(relay, Math.min(before.get(relay) ?? now, now));
  if (before.size > 0 || silentSince.size > 0) await silence.save(silentSince);
  return new Set(unavailable.filter((relay) => now - (silentSince.get(relay) ?? now) >= GONE_AFTER_SECONDS));
}

function checkPerson(person: string): void {
  if (!isHexKey(person)) throw new Error('Invalid stash person');
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';
