import { wipe } from '../crypto/bytes.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { RecentMap } from '../recent-map.ts';
import { type DropPlace, hourOf } from './drop-key-table.ts';
import { deriveDropKey } from './drop-keys.ts';

/**
 * The drop keys that this device has used in that hour, or was about to use. Two wraps to one key would tell relays that both
 * contain messages.
 */
export type UsedCounters = { readonly hour: number; readonly counters: readonly number[] };

/** The keys to which this device may send. */
export type OwnDropKeys = {
  /** Derives the keys from this material from now on. The caller still owns it. */
  rekey(material: Uint8Array): void;
  /** How many keys are left in that hour. */
  left(hour: number): number;
  /** Returns a public key, or null when none is left. */
  draw(hour: number): string | null;
  /** A relay has a wrap to a key of this person, with that event in it. */
  saw(place: DropPlace, event: Pick<NostrEvent, 'id' | 'pubkey' | 'created_at'>): void;
  /** Store this before anything is sent to the last drawn key. */
  readonly used: UsedCounters;
};

export type OwnDropKeysNeeds = {
  readonly participant: string;
  /** Two devices of each person may send: the one that has their key, and the one that it has paired. */
  readonly isPaired: boolean;
  readonly used: UsedCounters | undefined;
  /** Returns a fraction from 0 up to, but not including, 1. */
  random(): number;
  /** The counters that a home node uses instead of this device. */
  reserved(hour: number): readonly number[];
  /** Every member can send to these keys. Their wraps must not use up this person's places. */
  isOwnDevice(device: string): boolean;
  /** How far back relays are read. */
  readonly hoursBack: number;
};

const COUNTERS_A_DEVICE = 8;
export const COUNTERS_A_PERSON = 2 * COUNTERS_A_DEVICE;
const MOST_SEEN = 8192;

export function createOwnDropKeys({ participant, isPaired, random, ...needs }: OwnDropKeysNeeds): OwnDropKeys {
  const first = isPaired ? COUNTERS_A_DEVICE : 0;
  const own = Array.from({ length: COUNTERS_A_DEVICE }, (_, index) => first + index);
  let { used = { hour: 0, counters: [] } } = needs;
  /** By event, the first place to which it was sent. Every reader can send it again to any other place. */
  const seen = new RecentMap<string, Pick<DropPlace, 'hour' | 'counter'> & { readonly device: string }>(MOST_SEEN);
  let material: Uint8Array = new Uint8Array();

  function free(hour: number): readonly number[] {
    const sent = [...seen.values()].filter((each) => each.hour === hour && needs.isOwnDevice(each.device));
    const taken = [...needs.reserved(hour), ...sent.map(({ counter }) => counter)];
    if (used.hour === hour) taken.push(...used.counters);
    return own.filter((counter) => !taken.includes(counter));
  }

  return {
    rekey(next) {
      material = next;
    },
    left: (hour) => free(hour).length,
    draw(hour) {
      const choice = free(hour);
      const counter = choice[Math.floor(random() * choice.length)];
      if (counter === undefined) return null;
      used = { hour, counters: [...(used.hour === hour ? used.counters : []), counter] };
      const { publicKey, secretKey } = deriveDropKey(material, hour, participant, counter);
      wipe(secretKey);
      return publicKey;
    },
    saw({ hour, counter }, { id, pubkey: device, created_at }) {
      const isFirst = hour < (seen.get(id)?.hour ?? Number.POSITIVE_INFINITY);
      // for an older event it is no longer possible to tell where it was sent first
      if (isFirst && hourOf(created_at) >= hour - needs.hoursBack) seen.set(id, { hour, counter, device });
    },
    get used() {
      return used;
    },
  };
}
