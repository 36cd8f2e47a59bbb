/*
 * Asks relays one after another for profiles, by key or by name, and stops at the first useful
 * answer. What arrives is checked, reduced to the newest event of each person and matched against
 * the text before it is returned. A whole key always gives at least the bare key as a result,
 * while a name that no relay answered for ends in an error.
 */
import type { Seconds } from '../../../../lib/flow/clock.ts';
import { untilAborted } from '../../../../lib/flow/until-aborted.ts';
import { isNewer, type NostrEvent } from '../../../../lib/nostr/event.ts';
import { verifyEventUncached } from '../../../../lib/nostr/event-verifier.ts';
import { sanitiseDisplayName } from '../../../../lib/room/names.ts';
import { PROFILE_KIND, readProfileContent } from '../../../../lib/room/wire/roster-profile.ts';
import type { PoolView } from '../../relays/pool-view.ts';
import { parsePersonKey } from './person-key.ts';

export type FoundProfile = {
  readonly pubkey: string;
  /**
   * The display name if it is usable, else the other name. Null happens only in a search by key,
   * because a search by name needs a name that matches.
   */
  readonly name: string | null;
  /** Null for a key about which nobody said anything. */
  readonly event: NostrEvent | null;
};

export type SearchNeeds = {
  /** In the order in which they are asked. Only some of them can search for names. */
  readonly relays: readonly string[];
  openPool(relays: readonly string[]): Pick<PoolView, 'query' | 'close'>;
  readonly now: Seconds;
  readonly signal: AbortSignal;
};

/**
 * The wait counts for each relay, so two silent ones take up to six seconds.
 */
const KEY_SEARCH = { limit: 4, waitMs: 3000 };
const NAME_SEARCH = { limit: 16, waitMs: 5000 };
/**
 * In characters of the content, as string length counts them.
 */
const LONGEST_PROFILE = 16_384;
/** Clocks differ by as much. */
const AHEAD_SECONDS = 60;

/** Looks for people whom nobody here knows yet, by their name or key. Rejects with the sentence that is shown. */
export async function searchNostrProfiles(text: string, needs: SearchNeeds): Promise<readonly FoundProfile[]> {
  const { relays, openPool, now, signal } = needs;
  signal.throwIfAborted();
  const pubkey = parsePersonKey(text);
  // Whoever types a whole key can go on with it even if no relay knows a profile.
  const nobody = pubkey ? [{ pubkey, name: null, event: null }] : null;
  if (relays.length === 0) {
    if (nobody) return nobody;
    throw new Error('No public search relay is available.');
  }

  const { limit, waitMs } = pubkey ? KEY_SEARCH : NAME_SEARCH;
  const filter = { kinds: [PROFILE_KIND], ...(pubkey ? { authors: [pubkey] } : { search: text }), limit };
  const pool = openPool(relays);
  try {
    for (const relay of relays) {
      // A relay that fails counts as one that has not answered, so the next gets its turn.
      const asked = pool.query(relay, [filter], waitMs, limit).catch(() => ({ events: [], complete: false }));
      // Aborting rejects here, and the finally below still closes the pool.
      const { events, complete } = await untilAborted(asked, signal);
      const found = matchProfiles(events, text, pubkey, now);
      // A complete but empty answer settles a search by name: nobody is called so. For a key the
      // next relay is asked, as it may have the profile that this one lacks.
      if (found.length > 0 || (complete && !pubkey)) return found;
    }
  } finally {
    pool.close();
  }
  if (nobody) return nobody;
  throw new Error('The search relay did not answer. Try again.');
}

/** Those whom the text means. Relays may send anything. Who is called exactly so comes first. */
function matchProfiles(
  events: readonly NostrEvent[],
  text: string,
  pubkey: string | null,
  now: Seconds,
): readonly FoundProfile[] {
  const newest = new Map<string, NostrEvent>();
  for (const event of events) {
    const before = newest.get(event.pubkey);
    const isNewest = !before || isNewer(event, before);
    // The signature is checked last, as the costliest step, and only for events that would replace
    // another. One that fails never takes the place of a valid one.
    if (isNewest && isProfile(event, now) && verifyEventUncached(event)) newest.set(event.pubkey, event);
  }
  const wanted = text.toLowerCase();
  const found = [...newest.values()].flatMap((event) => {
    const said = readProfileContent(event.content);
    if (!said) return [];
    const names = [said.display_name, said.name].flatMap((name) => sanitiseDisplayName(name) ?? []);
    const spoken = names.map((name) => name.toLowerCase());
    // By key only that person counts, whatever else a relay sends. By name a part is enough: "ben"
    // finds both Ben and Benny, but only Ben is exact.
    if (pubkey ? event.pubkey !== pubkey : !spoken.some((name) => name.includes(wanted))) return [];
    return [{ pubkey: event.pubkey, name: names[0] ?? null, event, isExact: spoken.includes(wanted) }];
  });
  // Sorting is stable, so within the exact and the other matches people stay in the order in which
  // they first arrived.
  return found
    .sort((a, b) => Number(b.isExact) - Number(a.isExact))
    .map(({ pubkey, name, event }) => ({ pubkey, name, event }));
}

const isProfile = ({ kind, content, created_at }: NostrEvent, now: Seconds) =>
  kind === PROFILE_KIND && content.length <= LONGEST_PROFILE && created_at >= 0 && created_at <= now + AHEAD_SECONDS;
