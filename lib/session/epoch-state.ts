import { wipe } from '../crypto/bytes.ts';
import type { Seconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { type PastEpoch, type PastScope, type PresentScope, recentPastEpochs } from '../room/epochs/past-epochs.ts';
import { deriveEpoch, type EpochKey } from '../room/room-keys.ts';
import { precedes, type RekeyLedger } from './rekey-ledger.ts';

/** An epoch whose secret this device has. */
export type HeldEpoch = EpochKey & {
  readonly secret: Uint8Array;
  /** The rekey that opened it. Null for an epoch from a grant or an earlier visit, until relays have shown its rekey. */
  readonly rekey: NostrEvent | null;
};

export type GivenEpoch = {
  readonly epoch: number;
  /** The state makes its own copy. */
  readonly secret: Uint8Array;
  /** The earlier epochs, as far as the giver had them. */
  readonly past?: readonly PastEpoch[] | undefined;
};

type FirstEpoch = GivenEpoch & {
  /** The keys that this device had on earlier visits. The state makes its own copies. */
  readonly left?: readonly PastScope[] | undefined;
};

export type NewEpoch = GivenEpoch & {
  readonly rekey?: NostrEvent | undefined;
  /** The epoch that its rekey ended. */
  readonly after?: HeldEpoch | undefined;
  /** When this device learned of it. */
  readonly now: Seconds;
};

/**
 * The epochs of a room, as far as this device has them. The highest one is the room's present epoch. Two devices of its
 * authority may open the same number at once. Then the rekey that was made first counts, on every device, whichever arrived
 * first.
 */
export type EpochState = {
  readonly current: HeldEpoch;
  /** All held epochs with one number, the valid one first. There is more than one only after rival rekeys. */
  at(epoch: number): readonly HeldEpoch[];
  hold(next: NewEpoch): HeldEpoch;
  /** Called when relays have shown which rekey opened an epoch, and which epoch it ended. Null when this device lacks that one. */
  recognise(held: HeldEpoch, rekey: NostrEvent, after: HeldEpoch | null, now: Seconds): void;
  /** When the rekey was made that ended this epoch. Null for the present epoch, and for one that is not held. */
  leftAt(epoch: number): Seconds | null;
  /** All epochs that the room has left, including those that lost to a rival. */
  past(): readonly PastScope[];
  /** Still earlier keys, whose secrets are gone. They only open what this device keeps. */
  older(): readonly PastScope[];
  /** The key of that id. Null when this device has none. */
  find(id: string): PresentScope | null;
  /** The valid earlier epochs that are worth keeping and handing on, as copies, newest first. */
  pastSecrets(now: Seconds): readonly PastEpoch[];
  wipe(): void;
};

/**
 * What this device knows of the room's present key. `unknown`: relays have not answered yet. `behind`: the room has a newer
 * key, and the device cannot get it by itself. `exposed`: removed members have the present key as well, until the authority
 * changes it. They could read what the device sends, so it sends nothing.
 */
export type EpochStanding = 'unknown' | 'current' | 'exposed' | 'behind' | 'out';

/** The highest number of epochs that can be handed on to a device that missed them. */
const MOST_EPOCHS = 32;

type Held = { -readonly [Field in keyof HeldEpoch]: HeldEpoch[Field] } & {
  /** The epoch before it, once that is known. */
  after: Held | null;
  /** When the epoch was left, as this device was told or noticed. Only rekeys are certain. */
  until: Seconds;
};

/** `ledger` also knows the dates of rekeys that this device could not follow. */
export function createEpochState(start: FirstEpoch, ledger: Pick<RekeyLedger, 'dateOf'>): EpochState {
  const epochs = new Map<number, Held[]>();
  const older = new Map<string, PastScope>();
  start.left?.forEach(keepOlder);
  let current = put(start, null, Number.POSITIVE_INFINITY);

  function keepOlder(scope: PastScope): void {
    wipe(older.get(scope.id)?.key);
    older.set(scope.id, { ...scope, key: scope.key.slice() });
  }

  /** Adds an epoch with all that came before it. Returns the one that is held already, if there is one. */
  function put({ epoch, secret, past = [] }: GivenEpoch, after: Held | null, until: Seconds): Held {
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

  /** Moves to the room's present epoch, by what is known now. */
  function move(now: Seconds): void {
    const highest = epochs.get(Math.max(...epochs.keys())) ?? [];
    const best = highest.reduce((first, each) => (precedes(each.rekey, first.rekey) ? each : first));
    if (best !== current) {
      current.until = Math.min(current.until, now);
      current = best;
      current.until = Number.POSITIVE_INFINITY;
    }
    const tooMany = [...epochs.keys()].filter((epoch) => epoch <= current.epoch - MOST_EPOCHS);
    const gone = tooMany.flatMap((epoch) => epochs.get(epoch) ?? []).map(({ id }) => id);
    for (const scope of past()) if (gone.includes(scope.id)) keepOlder(scope);
    tooMany.forEach(forget);
    // of each earlier number, the epoch counts from which the room continued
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

  /** When the rekey that ended it is not known, the next known one counts. */
  function leftAt({ epoch, until }: Held): Seconds {
    const ended = dateOf(epoch + 1);
    if (ended !== null) return ended;
    let earliest = until;
    for (let next = epoch + 1; next < current.epoch; next++) {
      const told = epochs.get(next)?.[0]?.until ?? earliest;
      earliest = Math.min(earliest, told, dateOf(next + 1) ?? told);
    }
    return earliest;
  }

  /** One epoch for each number, the newest last. */
  const left = () => [...epochs.values()].flatMap(([counting]) => (counting && counting !== current ? [counting] : []));

  const past = (): readonly PastScope[] => [
    ...left().map((held) => ({ id: held.id, key: held.key, leftAt: leftAt(held) })),
    ...[...epochs.values()].flatMap(([, ...others]) =>
      others.map(({ id, key, until }) => ({ id, key, leftAt: until, lost: true as const })),
    ),
  ];

  function stillOlder(): readonly PastScope[] {
    const held = new Set([...epochs.values()].flat().map(({ id }) => id));
    return [...older.values()].filter(({ id }) => !held.has(id));
  }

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
      // a rekey whose publication failed was sent again with a new date, and the first may still have arrived
      if (!precedes(rekey, held.rekey)) held.rekey = rekey;
      held.after = (after as Held | null) ?? held.after;
      move(now);
    },
    leftAt(epoch) {
      const held = epochs.get(epoch)?.[0];
      return held && held !== current ? leftAt(held) : null;
    },
    past,
    older: stillOlder,
    find(id) {
      if (id === current.id) return { id, key: current.key };
      return [...past(), ...stillOlder()].find((scope) => scope.id === id) ?? null;
    },
    pastSecrets: (now) =>
      recentPastEpochs(
        left().map((held) => ({ epoch: held.epoch, secret: held.secret, leftAt: leftAt(held) })),
        now,
      ).map(({ secret, ...past }) => ({ ...past, secret: secret.slice() })),
    wipe() {
      for (const epoch of epochs.keys()) forget(epoch);
      for (const { key } of older.values()) wipe(key);
    },
  };
}

const areEqual = (a: Uint8Array, b: Uint8Array): boolean => a.every((byte, index) => byte === b[index]);
