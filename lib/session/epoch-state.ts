import { wipe } from '../crypto/bytes.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { type PastEpoch, type PastScope, recentPastEpochs } from '../room/epochs/past-epochs.ts';
import { deriveEpoch, type EpochKey } from '../room/room-keys.ts';

/** An epoch whose secret this device has. */
export type HeldEpoch = EpochKey & {
  readonly secret: Uint8Array;
  /** The rekey that opened it. Null for one from a grant or an earlier visit, until relays have shown it. */
  readonly rekey: NostrEvent | null;
  /** Whole seconds, or null for the one in which the room is. */
  readonly leftAt: number | null;
};

export type NewEpoch = {
  readonly epoch: number;
  /** The state takes a copy. */
  readonly secret: Uint8Array;
  readonly rekey?: NostrEvent | undefined;
  /** When it began, in whole seconds. */
  readonly at: number;
  /** The epoch that its rekey ended. */
  readonly after?: HeldEpoch | undefined;
};

/**
 * The epochs of a room, as far as this device has them. The room is at the highest one. Two devices of its authority may open
 * the same number at once: then the rekey that was made first counts, on every device, whichever arrived first.
 */
export type EpochState = {
  readonly current: HeldEpoch;
  /** All that are held under one number, the one that counts first. There are others only after rival rekeys. */
  at(epoch: number): readonly HeldEpoch[];
  /** Gives whether the room has moved by that. */
  hold(next: NewEpoch): boolean;
  /** Epochs that the room had left before this device came to know of them. */
  holdPast(past: readonly PastEpoch[]): void;
  /** Relays have shown which rekey opened an epoch. Gives whether the room is elsewhere by that. */
  recognise(held: HeldEpoch, rekey: NostrEvent): boolean;
  /** All that the room has left, also those that did not count in the end. */
  past(): readonly PastScope[];
  /** Those that counted, as far as they are worth keeping and handing on. In copies, the newest first. */
  pastSecrets(now: number): readonly PastEpoch[];
  wipe(): void;
};

/** So many can be handed on to a device that missed them. */
const MOST_EPOCHS = 32;

type Held = { -readonly [Field in keyof HeldEpoch]: HeldEpoch[Field] };
type Left = Held & { leftAt: number };

export function createEpochState(start: { readonly epoch: number; readonly secret: Uint8Array }): EpochState {
  const epochs = new Map<number, Held[]>();
  let current = put(start, null, null);

  function put({ epoch, secret }: typeof start, rekey: NostrEvent | null, leftAt: number | null): Held {
    const held = { ...deriveEpoch({ epoch, secret }), secret: secret.slice(), rekey, leftAt };
    epochs.set(epoch, [...(epochs.get(epoch) ?? []), held]);
    return held;
  }

  function putFirst(held: Held): void {
    const others = (epochs.get(held.epoch) ?? []).filter((each) => each !== held);
    epochs.set(held.epoch, [held, ...others]);
  }

  /** Moves to where the room is by what is known now. */
  function move(at: number): boolean {
    const highest = epochs.get(Math.max(...epochs.keys())) ?? [];
    const best = highest.reduce((first, each) => (precedes(each.rekey, first.rekey) ? each : first));
    if (best === current) return false;
    current.leftAt = at;
    current = best;
    current.leftAt = null;
    putFirst(current);
    for (const epoch of epochs.keys()) if (epoch <= current.epoch - MOST_EPOCHS) forget(epoch);
    return true;
  }

  function forget(epoch: number): void {
    for (const { secret, key } of epochs.get(epoch) ?? []) {
      wipe(secret);
      wipe(key);
    }
    epochs.delete(epoch);
  }

  const left = () => [...epochs.values()].flat().filter((held): held is Left => held.leftAt !== null);

  return {
    get current() {
      return current;
    },
    at: (epoch) => epochs.get(epoch) ?? [],
    hold({ epoch, secret, rekey, at, after }) {
      if (epochs.get(epoch)?.some((held) => areEqual(held.secret, secret))) return false;
      put({ epoch, secret }, rekey ?? null, at);
      // the room went on from there, so of that number it is the one that counts
      if (after && epoch > current.epoch) putFirst(after as Held);
      return move(at);
    },
    holdPast(past) {
      for (const { leftAt, ...epoch } of past) {
        if (epoch.epoch < current.epoch && !epochs.has(epoch.epoch)) put(epoch, null, leftAt);
      }
    },
    recognise(held, rekey) {
      (held as Held).rekey = rekey;
      return move(rekey.created_at);
    },
    past: left,
    pastSecrets: (now) =>
      recentPastEpochs(
        left().filter(({ epoch }) => epoch < current.epoch),
        now,
      ).map(({ epoch, secret, leftAt }) => ({ epoch, secret: secret.slice(), leftAt })),
    wipe() {
      for (const epoch of epochs.keys()) forget(epoch);
    },
  };
}

/** Of two rekeys for one epoch, whether the first counts. One that is not known yet is left in its place. */
export function precedes(rekey: NostrEvent | null, other: NostrEvent | null): boolean {
  if (!rekey || !other || rekey.id === other.id) return false;
  return rekey.created_at - other.created_at < 0 || (rekey.created_at === other.created_at && rekey.id < other.id);
}

const areEqual = (a: Uint8Array, b: Uint8Array): boolean => a.every((byte, index) => byte === b[index]);
