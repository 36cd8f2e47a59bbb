import type { Seconds } from '../flow/clock.ts';
import { isNewer } from '../nostr/event.ts';
import { RecentMap } from '../recent-map.ts';
import type { RosterEntry } from '../room/wire/roster-entry.ts';
import type { RosterProfile } from '../room/wire/roster-profile.ts';

/** A device without a sign of life for this long is gone. */
const PRESENCE_SECONDS = 100;
const MOST_PROFILES = 256;

/** One window of one device. Two windows may share a device's key. */
export type Client = Pick<RosterEntry, 'device' | 'sid'>;

type Heard = {
  readonly entry: RosterEntry;
  /** By this device's own clock, because the other's may be wrong. */
  readonly at: Seconds;
};

/** The other devices that are in the room now, each with its newest entry. */
export type PresentDevices = {
  /** Returns what the entry was, or null when a newer one is known. */
  take(entry: RosterEntry, now: Seconds): 'newcomer' | 'known' | 'farewell' | null;
  /** In the order in which they came, without those of blocked people. */
  present(): readonly RosterEntry[];
  /** With those of blocked people. */
  everybody(): readonly RosterEntry[];
  /**
   * Removes devices that left without notice, and all that `mayStay` refuses. Returns whether any was removed. A device that is
   * in touch without relays stays present, even when no relay delivers its entries.
   */
  sweep(now: Seconds, mayStay: (entry: RosterEntry) => boolean, isInTouch?: (device: string) => boolean): boolean;
  profileOf(participant: string): RosterProfile | null;
};

export function createPresentDevices(isBlocked: (participant: string) => boolean = () => false): PresentDevices {
  const clients = new Map<string, Heard>();
  /** When each device said goodbye. Relays may deliver earlier entries later than that. */
  const farewells = new Map<string, number>();
  const profiles = new RecentMap<string, { readonly profile: RosterProfile; readonly at: number }>(MOST_PROFILES);

  function takeProfile({ participant, profile, profileAt: at }: RosterEntry): void {
    if (!profile || at === undefined) return;
    const held = profiles.get(participant);
    const isSame = held?.profile.event.id === profile.event.id;
    if (!held || (isSame ? at > held.at : isNewer(profile.event, held.profile.event))) {
      profiles.set(participant, { profile, at });
    }
  }

  /** A window that was closed without notice is not kept present by the one that replaced it. */
  const isNewestOf = ({ device, updatedAt }: RosterEntry) =>
    ![...clients.values()].some(({ entry }) => entry.device === device && entry.updatedAt > updatedAt);

  return {
    take(entry, now) {
      const key = clientKey(entry);
      const held = clients.get(key)?.entry;
      if (entry.updatedAt < now - PRESENCE_SECONDS || (held && held.updatedAt > entry.updatedAt)) return null;
      if (entry.left) {
        farewells.set(key, Math.max(entry.updatedAt, farewells.get(key) ?? 0));
        return clients.delete(key) ? 'farewell' : null;
      }
      if (entry.updatedAt <= (farewells.get(key) ?? Number.NEGATIVE_INFINITY)) return null;

      farewells.delete(key);
      takeProfile(entry);
      clients.set(key, { entry: withNewestName(entry, held), at: now });
      return held ? 'known' : 'newcomer';
    },
    everybody: () => Array.from(clients.values(), ({ entry }) => entry),
    present: () =>
      Array.from(clients.values(), ({ entry }) => entry).filter(({ participant }) => !isBlocked(participant)),
    sweep(now, mayStay, isInTouch = () => false) {
      const before = clients.size;
      for (const [key, { entry, at }] of clients) {
        const isSilent = at < now - PRESENCE_SECONDS;
        if (!mayStay(entry)) clients.delete(key);
        else if (isSilent && isNewestOf(entry) && isInTouch(entry.device)) clients.set(key, { entry, at: now });
        else if (isSilent) clients.delete(key);
      }
      for (const [key, at] of farewells) {
        if (at < now - PRESENCE_SECONDS) farewells.delete(key);
      }
      return clients.size < before;
    },
    profileOf: (participant) => (isBlocked(participant) ? null : (profiles.get(participant)?.profile ?? null)),
  };
}

export const clientKey = ({ device, sid }: Client): string => `${device}|${sid ?? ''}`;

/** Two entries of one second may arrive in either order. */
function withNewestName(entry: RosterEntry, held: RosterEntry | undefined): RosterEntry {
  if (!held || (held.nameAt ?? 0) <= (entry.nameAt ?? 0)) return entry;
  return { ...entry, name: held.name, nameAt: held.nameAt };
}
