import { hasExactly, isHexKey, isRecord } from '../../check.ts';
import { utf8 } from '../../crypto/bytes.ts';
import { isNewer, isSameTags, type NostrEvent, readEvent, tagValue } from '../../nostr/event.ts';
import { verifyEventUncached } from '../../nostr/event-verifier.ts';
import { parseJson } from '../../parse-json.ts';
import { assertCompleteStoredQuery, type StoredQuery, type StoredQueryOutcome } from '../../session/kit.ts';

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
  /** Whole seconds. */
  readonly now: number;
  readonly signal?: AbortSignal | undefined;
  /** What this device saw last. Nothing older is taken. */
  readonly previous?: NostrEvent | null | undefined;
  /** Gives that back to relays that have lost it. Without it, such a loss counts as a rollback. */
  readonly publish?: (event: NostrEvent, signal?: AbortSignal) => Promise<unknown>;
  /** Without it, every relay has to answer. */
  readonly silence?: RelaySilence;
};

export type NewestManifest = {
  readonly event: NostrEvent | null;
  readonly doc: StashManifest | null;
  readonly sources: StoredQueryOutcome;
};

const APP = 'plosket';
const MOST_MANIFEST_BYTES = 1_048_576;
const MOST_AHEAD_SECONDS = 300;
/** A relay that has been silent for so long has closed down, and must not keep a person from their boards. */
const GONE_AFTER_SECONDS = 86_400;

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
  const { person, now, signal, publish } = read;
  checkPerson(person);
  if (!Number.isSafeInteger(now) || now < 0) throw new Error('Invalid stash clock');
  const previous = read.previous ? checkRetainedStashManifest(read.previous, person) : null;
  const isOutdated = ({ event }: Found) => previous !== null && (!event || isNewer(previous, event));

  let found = await ask(read);
  if (previous && publish && isOutdated(found)) {
    // relays clean up: only one that has the latest again, and still gives another, hides something
    await publish(previous, signal);
    found = await ask(read);
    if (isOutdated(found)) {
      await new Promise((resolve) => setTimeout(resolve, 1_100));
      found = await ask(read);
    }
  }
  if (isOutdated(found)) throw new Error('Stash manifest rollback or withholding detected');
  const { event, sources } = found;
  if (event && event.created_at > now + MOST_AHEAD_SECONDS) {
    throw new Error('Stash manifest is ahead of the local clock');
  }
  return { event, doc: event && parseStashManifest(event), sources };
}

type Found = Pick<NewestManifest, 'event' | 'sources'>;

async function ask({ person, query, now, signal, silence }: ManifestRead): Promise<Found> {
  let newest: NostrEvent | null = null;
  const heard = new Set<string>();
  const take = (event: NostrEvent, source?: string) => {
    if (!source) throw new Error('Stash query event has no transport source');
    heard.add(source);
    const candidate = checkStashManifestCandidate(event, person);
    if (candidate && (!newest || isNewer(candidate, newest))) newest = candidate;
  };
  const filter = { kinds: [STASH_MANIFEST_KIND], authors: [person], '#d': [APP] };
  const outcome: unknown = await query([filter], take, signal);
  assertCompleteStoredQuery(outcome);
  const { queried, eosed, unavailable } = outcome;
  const gone = await findGone(outcome, heard, now, silence);
  const hasAll = unavailable.every((relay) => gone.has(relay)) && [...heard].every((relay) => eosed.includes(relay));
  if (!hasAll) throw new Error('Stash manifest query is incomplete');
  return { event: newest, sources: { queried: [...queried], eosed: [...eosed], unavailable: [...unavailable] } };
}

/** The relays that no longer count. Called only when another one has answered: else it may be this device that is cut off. */
async function findGone(
  { eosed, unavailable }: StoredQueryOutcome,
  heard: ReadonlySet<string>,
  now: number,
  silence: RelaySilence | undefined,
): Promise<ReadonlySet<string>> {
  if (!silence) return new Set();
  const before = await silence.load();
  const silentSince = new Map(before);
  for (const relay of [...eosed, ...heard]) silentSince.delete(relay);
  const silent = unavailable.filter((relay) => !heard.has(relay));
  for (const relay of silent) silentSince.set(relay, Math.min(before.get(relay) ?? now, now));
  if (before.size > 0 || silentSince.size > 0) await silence.save(silentSince);
  return new Set(silent.filter((relay) => now - (silentSince.get(relay) ?? now) >= GONE_AFTER_SECONDS));
}

function checkPerson(person: string): void {
  if (!isHexKey(person)) throw new Error('Invalid stash person');
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';
