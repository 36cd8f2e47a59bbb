/*
 * Puts the rules of the page around a search on relays. It picks the relays that may be asked,
 * lets searchNostrProfiles do the asking, and then checks again whether the answer may still be
 * used. Profiles of contacts are remembered on the way, and the rest is only returned.
 */
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import type { LookupSettings } from '../../account/profile/profile-settings.ts';
import type { Page } from '../../open/page.ts';
import type { PageInbox } from '../inbox/connect-inbox.ts';
import type { KnownPeople } from '../known-people.ts';
import { parsePersonKey } from './person-key.ts';
import { type FoundProfile, searchNostrProfiles } from './search-profiles.ts';

/** Finds people whom nobody here knows, on public relays. */
export interface PeopleSearch {
  /** Who is asked. Null while nobody may be. */
  readonly server: string | null;
  /** Rejects with the sentence that is shown. */
  find(text: string, signal: AbortSignal): Promise<readonly FoundProfile[]>;
}

type SearchNeeds = {
  readonly lookups: Pick<LookupSettings, 'profiles'>;
  readonly known: KnownPeople;
  readonly inbox: Pick<PageInbox, 'isPublicRelay'>;
};

export function createPeopleSearch(page: Page, { lookups, known, inbox }: SearchNeeds): PeopleSearch {
  const { clock, network, relays, profileRelays, searchRelay } = page;
  // A function and not a value, as the network, the setting and the signed-in account can change
  // at any time.
  const mayAsk = () => network.nostr && lookups.profiles && known.current !== null;

  return {
    get server() {
      return searchRelay && mayAsk() && inbox.isPublicRelay(searchRelay) ? new URL(searchRelay).host : null;
    },
    async find(text, signal) {
      // Remembered to see after the wait whether the same account is still there.
      const { current } = known;
      // A whole key can be looked up on a profile relay too, which is asked first. Names go to the
      // search relay alone, since other relays may not be able to search.
      const urls = parsePersonKey(text) ? [profileRelays[0], searchRelay] : [searchRelay];
      const found = await searchNostrProfiles(text, {
        relays: urls.filter((url) => url !== undefined && inbox.isPublicRelay(url)) as string[],
        openPool: (named) => relays.pool('people-search', named),
        now: nowSeconds(clock),
        signal,
      });
      // Without this, an answer that comes after a change of account would be shown to the wrong
      // one.
      if (known.current !== current || !mayAsk()) return [];
      // of strangers nothing is kept
      for (const { pubkey, event } of found) if (event && known.isContact(pubkey)) current?.profiles.remember(event);
      // Leaves out the person who searches and whomever they have blocked.
      return found.filter(({ pubkey }) => pubkey !== current?.account && !known.isBlocked(pubkey));
    },
  };
}
