import type { Attempt } from '../../flow/attempt.ts';
import { type Clock, nowSeconds } from '../../flow/clock.ts';
import { isNewer, type NostrEvent } from '../../nostr/event.ts';
import { COPY_AGAIN_SECONDS, copyEvents } from '../../nostr/event-copies.ts';
import { signTerms } from '../../room/credentials/sign-terms.ts';
import type { StoredQuery } from '../../session/kit.ts';
import { isAhead } from '../encoding/clock-skew.ts';
import type { BoardPerson, BoardRelays } from '../ports.ts';
import { publishStashManifest } from '../relays/publish.ts';
import {
  type NewestManifest,
  readNewestStashManifest,
  STASH_MANIFEST_KIND,
  type StashManifest,
} from '../relays/stash-manifest.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import { loadCopyKey, relaySilence, type StashJournal } from './journal.ts';
import type { OlderLists } from './older-lists.ts';

export type ManifestNeeds = {
  readonly person: BoardPerson;
  readonly database: PlosketDatabase;
  readonly clock: Clock;
  readonly relays: Pick<BoardRelays, 'storedSoon' | 'publish'>;
  readonly older: OlderLists;
};

/**
 * Where the list lies, never older than this device knows. Before a change, no relay may hold back a newer manifest, unless it has
 * closed down.
 */
export function readManifest(
  attempt: Attempt,
  needs: ManifestNeeds,
  { observed, pending }: StashJournal,
  purpose: 'show' | 'change',
): Promise<NewestManifest> {
  const { person, database, clock, relays, older } = needs;
  // signed while the clock was wrong: no relay takes it, and the journal has its list
  const isUsable = pending && !isAhead(pending.created_at, nowSeconds(clock));
  const ask = purpose === 'show' ? ofWhoAnswers(relays.storedSoon) : relays.storedSoon;
  return attempt.step(() =>
    readNewestStashManifest({
      person: person.pubkey,
      query: ask,
      clock,
      signal: attempt.signal,
      previous: isUsable ? pending : observed,
      giveBack: async (event, found) =>
        publishManifest(needs, event, await older.keep(attempt, found, event), attempt.signal),
      ...(purpose === 'change' && { silence: relaySilence(database, person.pubkey) }),
    }),
  );
}

/** Gives the newest manifest to relays that have lost it, or never had it. One that is a week old goes to all of them, with a new copy. */
export async function giveBackManifest(
  attempt: Attempt,
  needs: ManifestNeeds,
  { event, held }: NewestManifest,
  replaceable: readonly string[],
): Promise<void> {
  if (!event) return;
  const due = replaceable.filter((relay) => isOld(event, needs.clock) || held.get(relay)?.id !== event.id);
  if (due.length > 0) await attempt.step(publishManifest(needs, event, due, attempt.signal));
}

/** Signed by the person, to take the place of the newest one. */
export async function signManifest(
  attempt: Attempt,
  { person, clock }: ManifestNeeds,
  { entries, wrappedVaultKey }: Omit<StashManifest, 'v'>,
  newest: NostrEvent | null,
): Promise<NostrEvent> {
  const unsigned = {
    kind: STASH_MANIFEST_KIND,
    created_at: Math.max(nowSeconds(clock), (newest?.created_at ?? 0) + 1),
    tags: [['d', 'plosket']],
    content: JSON.stringify({ entries, v: 2, wrappedVaultKey }),
  };
  const signer = {
    pubkey: person.pubkey,
    signEvent: (event: typeof unsigned) => person.signer.signEvent(event, attempt.signal),
  };
  const event = await attempt.step(() => signTerms(signer, unsigned, 'list of boards'));
  // signers may set their own time
  if ((newest && !isNewer(event, newest)) || isAhead(event.created_at, nowSeconds(clock))) {
    throw new Error('Signer changed recovery publication');
  }
  return event;
}

/**
 * Publishes the manifest on the relays that have just answered: the others would only keep the person waiting once more. Gives the ids of the
 * copies that go with it.
 */
export async function publishManifest(
  needs: ManifestNeeds,
  event: NostrEvent,
  answering: readonly string[],
  signal?: AbortSignal,
): Promise<readonly string[]> {
  const { relays, person } = needs;
  const copies = isOld(event, needs.clock) ? await copyManifest(needs, event) : [];
  const outcomes = await Promise.all(
    answering.flatMap((relay) => [
      publishStashManifest({ relays, relay, event, person: person.pubkey, signal }),
      ...copies.map((copy) => relays.publish(relay, copy, signal)),
    ]),
  );
  if (!outcomes.some(({ status }) => status === 'returned')) {
    throw new Error('No recovery relay returned the published manifest');
  }
  return copies.map(({ id }) => id);
}

/** For relays that refuse the manifest for its age. A full disk has no place for the key. */
async function copyManifest(
  { person: { pubkey: account }, database, clock }: ManifestNeeds,
  event: NostrEvent,
): Promise<readonly NostrEvent[]> {
  const now = nowSeconds(clock);
  try {
    return copyEvents([event], { account, subject: 'boards' }, await loadCopyKey(database, account, now), now);
  } catch (error) {
    console.warn('boards: the saved list could not be copied:', error);
    return [];
  }
}

const isOld = ({ created_at }: NostrEvent, clock: Clock): boolean =>
  nowSeconds(clock) - created_at >= COPY_AGAIN_SECONDS;

/** Showing an older list does no harm, unlike having none while one relay is away. */
function ofWhoAnswers(query: StoredQuery): StoredQuery {
  return async (filters, onEvent, signal) => {
    const heard: Parameters<typeof onEvent>[] = [];
    const { eosed } = await query(filters, (...event) => heard.push(event), signal);
    for (const [event, source] of heard) if (source && eosed.includes(source)) onEvent(event, source);
    return { queried: eosed, eosed, unavailable: [] };
  };
}
