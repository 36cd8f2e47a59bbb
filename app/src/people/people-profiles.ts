import type { Life } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import { verifyEventUncached } from '../../../lib/nostr/event-verifier.ts';
import { createAddressCheck } from '../account/profile/nip05-check.ts';
import { type Profile, readProfile } from '../account/profile/profile.ts';
import { ProfileLookups } from '../account/profile/profile-lookups.ts';
import type { LookupSettings } from '../account/profile/profile-settings.ts';
import type { Page } from '../open/page.ts';
import { createProfileCache } from './profile-cache.ts';

/** What people whom an account deals with in public say of themselves there. */
export interface PeopleProfiles {
  /** Null also while lookups are off. */
  of(pubkey: string): Profile | null;
  /** What relays said of them on an earlier day. Nobody is asked. */
  kept(pubkey: string): Profile | null;
  /** Asks relays, which learn of it: never for strangers, nor for the people of a room. */
  want(pubkeys: readonly string[]): void;
  /** One that was found by a search. */
  remember(event: NostrEvent): void;
  onChange(listener: () => void): () => void;
}

export function openPeopleProfiles(
  life: Life,
  { clock, network, relays, profileRelays, largeRecords, window }: Page,
  settings: LookupSettings,
  account: string,
): PeopleProfiles {
  const changes = createListeners('profiles of people');
  const cache = createProfileCache(largeRecords.of(account, 'profiles'), clock);
  const readEvents = new WeakMap<NostrEvent, Profile | null>();
  const lookups = new ProfileLookups({
    clock,
    cache,
    onChange: changes.tell,
    openPool: () => relays.pool('people-profiles', profileRelays),
    checkAddress: createAddressCheck(network.fetch, clock),
  });

  function applySettings(): void {
    const isOn = network.nostr && settings.profiles;
    // connections of before have ended
    lookups.setEnabled(false);
    lookups.setEnabled(isOn);
    lookups.setNip05Automatic(isOn && settings.addresses);
    if (!settings.profiles) void cache.clear().catch((error) => console.warn('Profiles could not be removed:', error));
    changes.tell();
  }

  function kept(pubkey: string): Profile | null {
    const event = settings.profiles && network.nostr ? cache.read([pubkey])[0]?.event : undefined;
    if (!event) return null;
    const known = readEvents.get(event);
    if (known !== undefined) return known;
    const profile = (verifyEventUncached(event) && readProfile(event)?.profile) || null;
    readEvents.set(event, profile);
    return profile;
  }

  applySettings();
  void cache.opened.then(() => life.current() && changes.tell());
  life.onClose(() => lookups.close());
  life.onClose(settings.listen(applySettings));
  life.onClose(network.listen(applySettings));
  window.addEventListener('online', () => lookups.askAgain(), { signal: life.signal });
  return {
    of: (pubkey) => lookups.get(pubkey),
    kept,
    want: (pubkeys) => void cache.opened.then(() => lookups.want(pubkeys)),
    remember: (event) => lookups.remember(event),
    onChange: changes.add,
  };
}
