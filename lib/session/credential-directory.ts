import { type Clock, nowSeconds, type Seconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { RecentMap } from '../recent-map.ts';
import { newerCredential } from '../room/credentials/device-credential.ts';

/** Another device that was here, with the credential that names the key for its copies. */
export type KnownDevice = {
  readonly device: string;
  readonly participant: string;
  readonly credential: NostrEvent;
  readonly seen: Seconds;
};

export type CredentialDirectory = {
  /** `credential` has been checked, and names this device. */
  saw(device: string, credential: NostrEvent, at: Seconds): void;
  credentialFor(device: string): NostrEvent | null;
  /** The devices that were seen within so many seconds, 30 days without a number, the latest first. */
  recent(seconds?: Seconds): readonly KnownDevice[];
};

const MOST_DEVICES = 1024;
const RECENT_SECONDS = 30 * 24 * 60 * 60;
/** A member who comes so seldom is still a member, and gets the new key of a room from which another person was removed. */
export const SELDOM_SECONDS = 365 * 24 * 60 * 60;

export function createCredentialDirectory(clock: Clock): CredentialDirectory {
  const devices = new RecentMap<string, KnownDevice>(MOST_DEVICES);
  return {
    saw(device, credential, at) {
      const known = devices.get(device);
      const newest = known ? newerCredential(known.credential, credential) : credential;
      // a device whose clock is ahead must not stay at the head of the list
      const seen = Math.max(known?.seen ?? 0, Math.min(at, nowSeconds(clock)));
      devices.set(device, { device, participant: newest.pubkey, credential: newest, seen });
    },
    credentialFor: (device) => devices.get(device)?.credential ?? null,
    recent(seconds = RECENT_SECONDS) {
      const since = nowSeconds(clock) - seconds;
      return [...devices.values()].filter(({ seen }) => seen >= since).sort((a, b) => b.seen - a.seen);
    },
  };
}
