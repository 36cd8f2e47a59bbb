import { wipe } from '../crypto/bytes.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { RecentMap } from '../recent-map.ts';
import { type DropPlace, hourOf } from './drop-key-table.ts';
import { deriveDropKey } from './drop-keys.ts';

/** What this device has sent to in that hour, or was about to. Two wraps to one key would tell relays that both are words. */
export type UsedCounters = { readonly hour: number; readonly counters: readonly number[] };

/** The keys to which this device may send. */
export type OwnDropKeys = {
  /** From now on they are made of this material, which stays the caller's. */
  rekey(material: Uint8Array): void;
  /** How many are left in that hour. */
  left(hour: number): number;
  /** Gives a public key, or null when none is left. */
  draw(hour: number): string | null;
  /** On a relay lies a wrap to a key of this person, with that event in it. */
  saw(place: DropPlace, event: Pick<NostrEvent, 'id' | 'pubkey' | 'created_at'>): void;
  /** To be kept before anything is sent to the last one that was drawn. */
  readonly used: UsedCounters;
};

export type OwnDropKeysNeeds = {
  readonly participant: string;
  /** Two devices of each person send: the one that holds their key, and the one that it has paired. */
  readonly isPaired: boolean;
  readonly used: UsedCounters | undefined;
  /** From 0 to below 1. */
  random(): number;
  /** Those that somebody else sends to in this device's place. */
  reserved(hour: number): readonly number[];
  /** Everybody in the room can send to these keys. What others send there must not silence this person. */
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
  /** By event, the first place to which it was sent: whoever has read it can send it again, to any other. */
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
      // where an older one was sent first, nobody can see any more
      if (isFirst && hourOf(created_at) >= hour - needs.hoursBack) seen.set(id, { hour, counter, device });
    },
    get used() {
      return used;
    },
  };
}
