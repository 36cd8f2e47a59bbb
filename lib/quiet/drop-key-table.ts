import { wipe } from '../crypto/bytes.ts';
import type { Seconds } from '../flow/clock.ts';
import type { InSlices } from '../nostr/slices.ts';
import type { LeftKey } from '../nostr/transport.ts';
import { type DropKey, deadDropKey, deriveDropKey } from './drop-keys.ts';

/** The member to whom a drop key belongs, and its number. */
export type DropPlace = {
  /** Since 1970. */
  readonly hour: number;
  readonly sender: string;
  readonly counter: number;
};

/** All keys to which a member of the room may have addressed a wrap within the last days. */
export type DropKeyTable = {
  /** The room has another key, from which this material is derived. Wraps under earlier keys are still read. */
  rekey(material: Uint8Array, before: readonly LeftKey[], hour: number): void;
  /** Derives the missing keys for that hour in small steps, and removes those that are too old. */
  refresh(hour: number): void;
  has(publicKey: string): boolean;
  find(publicKey: string): (DropPlace & DropKey) | null;
  /** Resolves when no key is missing. */
  whole(): Promise<void>;
  close(): void;
};

export type DropKeyTableNeeds = {
  readonly members: readonly string[];
  /** The number of keys that each member has in an hour. */
  readonly counters: number;
  readonly hoursBack: number;
  readonly inSlices: InSlices;
};

/** The material of one room key, and the hours in which wraps were made with it. */
type Source = { readonly material: Uint8Array; readonly from: number; readonly to: number };
/** The keys of one member for one hour. They are derived together, which takes some milliseconds. */
type Share = Omit<DropPlace, 'counter'> & { readonly material: Uint8Array };

const HOUR_SECONDS = 60 * 60;
/** Clocks differ, and members learn of a new key at different times. */
const OVERLAP_HOURS = 1;

export const hourOf = (seconds: Seconds): number => Math.floor(seconds / HOUR_SECONDS);

export function createDropKeyTable({ members, counters, hoursBack, inSlices }: DropKeyTableNeeds): DropKeyTable {
  const places = new Map<string, DropPlace & Pick<Share, 'material'>>();
  let sources: readonly Source[] = [];
  /** The shares that were derived, or soon will be. */
  let known = new Set<string>();
  let missing: Share[] = [];

  function makeNext(): void {
    const share = missing.shift();
    for (let counter = 0; share && counter < counters; counter++) {
      const { publicKey, secretKey } = deriveDropKey(share.material, share.hour, share.sender, counter);
      wipe(secretKey);
      places.set(publicKey, { ...share, counter });
    }
  }

  function refresh(now: Seconds): void {
    const oldest = Math.max(0, now - hoursBack);
    for (const [publicKey, { hour }] of places) if (hour < oldest) places.delete(publicKey);
    const wanted = new Set<string>();
    for (const [index, { material, from, to }] of sources.entries()) {
      for (let hour = Math.max(oldest, from); hour <= Math.min(now + 1, to); hour++) {
        const name = `${index} ${hour}`;
        wanted.add(name);
        if (!known.has(name)) missing.push(...members.map((sender) => ({ material, hour, sender })));
      }
    }
    known = wanted;
    // the present hour comes first, then the hours that are nearest to it
    missing.sort((a, b) => Math.abs(a.hour - now) - Math.abs(b.hour - now));
    for (let count = missing.length; count > 0; count--) inSlices(makeNext);
  }

  function forget(): void {
    for (const { material } of sources) wipe(material);
    sources = [];
    places.clear();
    known.clear();
    missing = [];
  }

  return {
    rekey(material, before, hour) {
      forget();
      const past = before.map(({ key, leftAt }) => ({
        material: deadDropKey(key),
        from: 0,
        to: hourOf(leftAt) + OVERLAP_HOURS,
      }));
      const from = Math.max(0, ...past.map(({ to }) => to - 2 * OVERLAP_HOURS));
      sources = [...past, { material, from, to: Number.POSITIVE_INFINITY }];
      refresh(hour);
    },
    refresh,
    has: (publicKey) => places.has(publicKey),
    find(publicKey) {
      const place = places.get(publicKey);
      if (!place) return null;
      const { material, hour, sender, counter } = place;
      return { hour, sender, counter, ...deriveDropKey(material, hour, sender, counter) };
    },
    async whole() {
      while (missing.length > 0) await new Promise<void>((resolve) => inSlices(resolve));
    },
    close: forget,
  };
}
