import { parseLogoRecord } from '../../../../lib/chat/logo-image.ts';
import { createAddressCheck } from './nip05-check.ts';
import { type OwnProfile, type OwnProfileNeeds, OwnProfileStore, type PhotoChoice } from './own-profile-store.ts';
import type { Profile } from './profile.ts';
import type { ProfilePool } from './profile-queue.ts';
import type { LookupSettings } from './profile-settings.ts';
import { PublicProfileLookup } from './public-profile-lookup.ts';

export type AccountProfileNeeds = Pick<OwnProfileNeeds, 'recordsOf' | 'clock' | 'cachedPhoto'> & {
  readonly load: typeof fetch;
  readonly lookups: Pick<LookupSettings, 'profiles' | 'addresses'>;
  /** Whether the account may ask public relays at all. */
  isAllowed(): boolean;
  /** A way to the relays that know public profiles. */
  openPool(): ProfilePool;
  onChange(): void;
};

/** The public name and picture of the account at this window: what this device holds of it first, then the relays' word. */
export interface AccountProfile {
  /** Gives what is known of the person, and follows them from now on instead of anybody else. */
  of(pubkey: string | null): Profile | null;
  /** As rooms get it in which the person is under this key. */
  forRoom(pubkey: string): Promise<OwnProfile | null>;
  /** One that the person has brought along. Throws the sentence to show when it is not theirs. */
  keep(pubkey: string, event: unknown): void;
  /** Throws the sentence to show. */
  choosePhoto(pubkey: string, choice: PhotoChoice): void;
  /** Their rooms see something else than the picture of their public profile. */
  hasChosenPhoto(pubkey: string): boolean;
  /** For a network that came back. */
  askAgain(): void;
  /** For other settings, or a change of what the account may reach. */
  startAnew(): void;
}

export function createAccountProfile(needs: AccountProfileNeeds): AccountProfile {
  const { recordsOf, clock, cachedPhoto, load, lookups, isAllowed, openPool, onChange } = needs;
  const saved = new OwnProfileStore({ recordsOf, clock, readImage: parseLogoRecord, cachedPhoto });
  const lookup = new PublicProfileLookup({
    clock,
    openPool,
    onChange,
    checkAddress: createAddressCheck(load, clock),
    cache: {
      read: (pubkeys) =>
        pubkeys.flatMap((pubkey) => {
          const event = saved.get(pubkey)?.event;
          return event ? { event, fresh: false } : [];
        }),
      keep(event) {
        if (saved.get(event.pubkey)?.event.id === event.id) return;
        try {
          saved.renew(event.pubkey, event);
        } catch {
          // it is longer than a room takes, or storage is full: the relays have it next time as well
        }
      },
    },
  });
  const applySettings = () => lookup.setNip05Automatic(isAllowed() && lookups.addresses);
  applySettings();

  return {
    of(pubkey) {
      const followed = isAllowed() && lookups.profiles ? pubkey : null;
      lookup.select(followed);
      return followed === null ? null : lookup.get(followed);
    },
    forRoom: (pubkey) => saved.forRoom(pubkey),
    keep(pubkey, event) {
      saved.renew(pubkey, event);
      onChange();
    },
    choosePhoto(pubkey, choice) {
      saved.choosePhoto(pubkey, choice);
      onChange();
    },
    hasChosenPhoto(pubkey) {
      const own = saved.get(pubkey);
      return own?.photo !== undefined || own?.omitPhoto === true;
    },
    askAgain: () => lookup.askAgain(),
    startAnew() {
      lookup.select(null);
      applySettings();
      onChange();
    },
  };
}
