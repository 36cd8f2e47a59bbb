import { wipe } from '../crypto/bytes.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { type PastEpoch, type PastScope, recentPastEpochs } from '../room/epochs/past-epochs.ts';
import { deriveEpoch, type EpochKey } from '../room/room-keys.ts';
import { precedes, type RekeyLedger } from './rekey-ledger.ts';

/** An epoch whose secret this device has. */
export type HeldEpoch = EpochKey & {
  readonly secret: Uint8Array;
  /** The rekey that opened it. Null for one from a grant or an earlier visit, until relays have shown it. */
  readonly rekey: NostrEvent | null;
};

export type GivenEpoch = {
  readonly epoch: number;
  /** The state takes a copy. */
  readonly secret: Uint8Array;
  /** The epochs before it, as far as whoever gave it had them. */
  readonly past?: readonly PastEpoch[] | undefined;
};

export type NewEpoch = GivenEpoch & {
  readonly rekey?: NostrEvent | undefined;
  /** The epoch that its rekey ended. */
  readonly after?: HeldEpoch | undefined;
  /** When this device came to know of it, in whole seconds. */
  readonly now: number;
};

/**
 * The epochs of a room, as far as this device has them. The room is at the highest one. Two devices of its authority may open
 * the same number at once: then the rekey that was made first counts, on every device, whichever arrived first.
 */
export type EpochState = {
  readonly current: HeldEpoch;
  /** All that are held under one number, the one that counts first. There are others only after rival rekeys. */
  at(epoch: number): readonly HeldEpoch[];
  hold(next: NewEpoch): HeldEpoch;
  /** Relays have shown which rekey opened an epoch, and which it ended. `now` in whole seconds. */
  recognise(held: HeldEpoch, rekey: NostrEvent, after: HeldEpoch, now: number): void;
  /** When the change was made that ended the epoch of that number. Null for the current one, and for one that is not held. */
  leftAt(epoch: number): number | null;
  /** All that the room has left, also those that did not count in the end. */
  past(): readonly PastScope[];
  /** Those that counted, as far as they are worth keeping and handing on. In copies, the newest first. */
  pastSecrets(now: number): readonly PastEpoch[];
  wipe(): void;
};

/**
 * Where this device stands with the room's keys. `unknown`: relays have not told yet. `behind`: the room has moved, and the
 * device cannot follow by itself. `exposed`: people who were removed have the present key as well, until the authority changes
 * it. What the device said then could be read by them, so it says nothing.
 */
export type EpochStanding = 'unknown' | 'current' | 'exposed' | 'behind' | 'out';

/** So many can be handed on to a device that missed them. */
const MOST_EPOCHS = 32;

type Held = { -readonly [Field in keyof HeldEpoch]: HeldEpoch[Field] } & {
  /** The one before it, once that is known. */
  after: Held | null;
  /** When it was left, by what this device was told or noticed. Only rekeys tell for sure. */
  until: number;
};

/** `ledger` knows the dates of rekeys also when this device could not follow them. */
export function createEpochState(start: GivenEpoch, ledger: Pick<RekeyLedger, 'dateOf'>): EpochState {
  const epochs = new Map<number, Held[]>();
  let current = put(start, null, Number.POSITIVE_INFINITY);

  /** With all that came before it. Gives the one that is held already, if there is one. */
  function put({ epoch, secret, past = [] }: GivenEpoch, after: Held | null, until: number): Held {
    let before = after;
    for (const { leftAt, ...left } of past.toSorted((a, b) => a.epoch - b.epoch)) {
      before = put(left, before, leftAt);
      before.until = Math.min(before.until, leftAt);
    }
    const others = epochs.get(epoch) ?? [];
    const known = others.find((held) => areEqual(held.secret, secret));
    if (known) {
      known.after ??= before;
      return known;
    }
    const held = { ...deriveEpoch({ epoch, secret }), secret: secret.slice(), rekey: null, after: before, until };
    epochs.set(epoch, [...others, held]);
    return held;
  }

  /** Moves to where the room is by what is known now. */
  function move(now: number): void {
    const highest = epochs.get(Math.max(...epochs.keys())) ?? [];
    const best = highest.reduce((first, each) => (precedes(each.rekey, first.rekey) ? each : first));
    if (best !== current) {
      current.until = Math.min(current.until, now);
      current = best;
      current.until = Number.POSITIVE_INFINITY;
    }
    for (const epoch of epochs.keys()) if (epoch <= current.epoch - MOST_EPOCHS) forget(epoch);
    // of each number before it, that one counts from which the room went on
    for (let held: Held | null = current; held && epochs.has(held.epoch); held = held.after) {
      const others = (epochs.get(held.epoch) ?? []).filter((each) => each !== held);
      epochs.set(held.epoch, [held, ...others]);
    }
  }

  function forget(epoch: number): void {
    for (const { secret, key } of epochs.get(epoch) ?? []) {
      wipe(secret);
      wipe(key);
    }
    epochs.delete(epoch);
  }

  const dateOf = (epoch: number) => epochs.get(epoch)?.[0]?.rekey?.created_at ?? ledger.dateOf(epoch);

  /** Where the change that ended it is not known, the next one that is. */
  function leftAt({ epoch, until }: Held): number {
    const ended = dateOf(epoch + 1);
    if (ended !== null) return ended;
    let earliest = until;
    for (let next = epoch + 1; next < current.epoch; next++) {
      const told = epochs.get(next)?.[0]?.until ?? earliest;
      earliest = Math.min(earliest, told, dateOf(next + 1) ?? told);
    }
    return earliest;
  }

  /** One for each number, the newest last. */
  const left = () => [...epochs.values()].flatMap(([counting]) => (counting && counting !== current ? [counting] : []));

  return {
    get current() {
      return current;
    },
    at: (epoch) => epochs.get(epoch) ?? [],
    hold({ rekey, after, now, ...given }) {
      const held = put(given, (after as Held | undefined) ?? null, now);
      if (rekey) held.rekey = rekey;
      move(now);
      return held;
    },
    recognise(known, rekey, after, now) {
      const held = known as Held;
      // one whose sending failed was sent again with a new date, and may have come through all the same
      if (!precedes(rekey, held.rekey)) held.rekey = rekey;
      held.after = after as Held;
      move(now);
    },
    leftAt(epoch) {
      const held = epochs.get(epoch)?.[0];
      return held && held !== current ? leftAt(held) : null;
    },
    past: () => [
      ...left().map((held) => ({ id: held.id, key: held.key, leftAt: leftAt(held) })),
      ...[...epochs.values()].flatMap(([, ...others]) =>
        others.map(({ id, key, until }) => ({ id, key, leftAt: until, lost: true as const })),
      ),
    ],
    pastSecrets: (now) =>
      recentPastEpochs(
        left().map((held) => ({ epoch: held.epoch, secret: held.secret, leftAt: leftAt(held) })),
        now,
      ).map(({ secret, ...past }) => ({ ...past, secret: secret.slice() })),
    wipe() {
      for (const epoch of epochs.keys()) forget(epoch);
    },
  };
}

const areEqual = (a: Uint8Array, b: Uint8Array): boolean => a.every((byte, index) => byte === b[index]);
