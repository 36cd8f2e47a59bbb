import { wipe } from '../crypto/bytes.ts';
import type { InSlices } from '../nostr/slices.ts';
import type { LeftKey } from '../nostr/transport.ts';
import { type DropKey, deadDropKey, deriveDropKey } from './drop-keys.ts';

/** Whose key it is, and which of theirs. */
export type DropPlace = {
  /** Since 1970. */
  readonly hour: number;
  readonly sender: string;
  readonly counter: number;
};

/** All keys to which somebody in the room may have addressed a wrap within the last days. */
export type DropKeyTable = {
  /** The room has another key, of which this is the material. Those before it are still read. */
  rekey(material: Uint8Array, before: readonly LeftKey[], hour: number): void;
  /** Makes what is missing for that hour, little by little, and drops what is too old. */
  refresh(hour: number): void;
  has(publicKey: string): boolean;
  find(publicKey: string): (DropPlace & DropKey) | null;
  /** Resolves when nothing is missing. */
  whole(): Promise<void>;
  close(): void;
};

export type DropKeyTableNeeds = {
  readonly members: readonly string[];
  /** How many keys each of them has in an hour. */
  readonly counters: number;
  readonly hoursBack: number;
  readonly inSlices: InSlices;
};

/** A key of the room, and the hours in which wraps were made under it. */
type Source = { readonly material: Uint8Array; readonly from: number; readonly to: number };
/** What one member may have sent in one hour: made in one go, which takes some milliseconds. */
type Share = Omit<DropPlace, 'counter'> & { readonly material: Uint8Array };

const HOUR_SECONDS = 60 * 60;
/** Clocks differ, and not everybody hears of a new key at once. */
const OVERLAP_HOURS = 1;

export const hourOf = (seconds: number): number => Math.floor(seconds / HOUR_SECONDS);

export function createDropKeyTable({ members, counters, hoursBack, inSlices }: DropKeyTableNeeds): DropKeyTable {
  const places = new Map<string, DropPlace & Pick<Share, 'material'>>();
  let sources: readonly Source[] = [];
  /** Those that were made, or soon will be. */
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

  function refresh(now: number): void {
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
    // what is sent now is opened first, and then what was sent last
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
