import type { Seconds } from '../flow/clock.ts';
import { type NostrEvent, tagValue } from '../nostr/event.ts';
import type { RekeyNotice } from '../room/epochs/rekey-reader.ts';

/** A rekey, and the epoch that it opens. */
export type SeenRekey = { readonly epoch: number; readonly event: NostrEvent };

/** A rekey that could be read. */
export type ReadRekey = SeenRekey & { readonly notice: RekeyNotice };

/** The present epoch of a device, and the rekey that opened it. */
type Place = { readonly epoch: number; readonly rekey: NostrEvent | null };

/** Two different rekeys for one epoch, by their ids. */
export type EpochConflict = { readonly epoch: number; readonly kept: string; readonly other: string };

/** The rekeys of a room that this device has seen, and what still has to be done about them. */
export type RekeyLedger = {
  /** Returns false for a rekey that is already known. */
  add(rekey: SeenRekey): boolean;
  /** The rekeys that have not been opened yet, by their epochs, and for one epoch the valid one first. */
  sealed(): readonly SeenRekey[];
  /** Marks a rekey as opened. `isMissed`: it had no secret for this device, which has to ask for it. */
  open(rekey: ReadRekey, isMissed: boolean): void;
  /** New keys have arrived, which may open more of the rekeys. */
  seal(): void;
  /** The rekeys that continue from the device's epoch, and that it cannot follow by itself. */
  ahead(current: Place): readonly SeenRekey[];
  /**
   * Rekeys that win against the one that opened the device's epoch, and that it cannot read because they ended a key that it
   * never had. The device may still send meanwhile, because the holders of that key may be away.
   */
  unread(current: Place): readonly SeenRekey[];
  /** The first epoch that this device lacks on the way to any of these. It may have another key of the same number. */
  firstMissing(current: Place): number | null;
  /** All rekeys that could be read, in order. */
  read(): readonly ReadRekey[];
  /** The highest epoch that any of them opens, or 0. */
  readonly newest: number;
  /** Notes that relays keep the rekey until this time. The latest one counts. */
  keptUntil(rekey: NostrEvent, until: Seconds): void;
  /** All rekeys, each with the time until which relays keep it. */
  lasting(): readonly (SeenRekey & { readonly until: Seconds })[];
  /** When the rekey was made that opens an epoch. Null for one that was not seen. */
  dateOf(epoch: number): Seconds | null;
};

type Entry = SeenRekey & Partial<ReadRekey> & { readonly state: 'sealed' | 'missed' | 'open' };

const MOST_EPOCHS = 64;

export function createRekeyLedger(onConflict: (conflict: EpochConflict) => void = () => {}): RekeyLedger {
  const seen = new Map<string, Entry>();
  /** By the ids of rekeys that were repeated. */
  const repeatedUntil = new Map<string, Seconds>();

  const inOrder = <Rekey extends SeenRekey>(rekeys: readonly Rekey[]) =>
    rekeys.toSorted((a, b) => a.epoch - b.epoch || (precedes(a.event, b.event) ? -1 : 1));
  const newest = () => Math.max(0, ...Array.from(seen.values(), ({ epoch }) => epoch));

  const closed = () => inOrder([...seen.values()].filter(({ state }) => state !== 'open'));
  const before = ({ epoch, rekey }: Place, state: Entry['state']) =>
    closed().filter((each) => each.epoch === epoch && each.state === state && precedes(each.event, rekey));
  const ahead = (place: Place) => [...before(place, 'missed'), ...closed().filter(({ epoch }) => epoch > place.epoch)];
  const unread = (place: Place) => before(place, 'sealed');

  function firstOnWayTo({ epoch, state }: Entry): number {
    if (state !== 'sealed') return epoch;
    // it ended a key that this device lacks, so that epoch is missing as well
    const before = closed().filter((rekey) => rekey.epoch === epoch - 1);
    const next = before.find((rekey) => rekey.state === 'missed') ?? before[0];
    return next ? firstOnWayTo(next) : epoch - 1;
  }

  return {
    add({ epoch, event }) {
      if (seen.has(event.id)) return false;
      const rival = [...seen.values()].find((rekey) => rekey.epoch === epoch);
      seen.set(event.id, { epoch, event, state: 'sealed' });
      if (rival) onConflict({ epoch, kept: rival.event.id, other: event.id });
      const oldest = newest() - MOST_EPOCHS;
      for (const { epoch, event } of seen.values()) {
        if (epoch > oldest) continue;
        seen.delete(event.id);
        repeatedUntil.delete(event.id);
      }
      return true;
    },
    sealed: () => inOrder([...seen.values()].filter(({ state }) => state === 'sealed')),
    open(rekey, isMissed) {
      if (seen.has(rekey.event.id)) seen.set(rekey.event.id, { ...rekey, state: isMissed ? 'missed' : 'open' });
    },
    seal() {
      for (const rekey of seen.values()) seen.set(rekey.event.id, { ...rekey, state: 'sealed' });
    },
    ahead,
    unread,
    firstMissing(current) {
      const [next] = [...unread(current), ...ahead(current)];
      return next ? firstOnWayTo(next) : null;
    },
    read: () => inOrder([...seen.values()].filter((rekey): rekey is Entry & ReadRekey => rekey.notice !== undefined)),
    get newest() {
      return newest();
    },
    keptUntil({ id }, until) {
      if (seen.has(id)) repeatedUntil.set(id, Math.max(until, repeatedUntil.get(id) ?? 0));
    },
    lasting: () =>
      Array.from(seen.values(), ({ epoch, event }) => ({
        epoch,
        event,
        until: Math.max(expirationOf(event), repeatedUntil.get(event.id) ?? 0),
      })),
    dateOf: (epoch) => inOrder([...seen.values()].filter((each) => each.epoch === epoch))[0]?.event.created_at ?? null,
  };
}

/** Relays keep an event without an expiration for as long as they like. */
export const expirationOf = (event: NostrEvent): Seconds => Number(tagValue(event, 'expiration') ?? Infinity);

/** Of two rekeys for one epoch, whether the first one wins. An unknown rekey keeps its place. */
export function precedes(rekey: NostrEvent | null, other: NostrEvent | null): boolean {
  if (!rekey || !other || rekey.id === other.id) return false;
  return rekey.created_at < other.created_at || (rekey.created_at === other.created_at && rekey.id < other.id);
}
