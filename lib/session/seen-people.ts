import type { Clock, Seconds } from '../flow/clock.ts';
import { createTimer } from '../flow/timer.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { type CredentialDirectory, SELDOM_SECONDS } from './credential-directory.ts';
import type { KnownEpochs } from './kept-epochs.ts';
import type { NamedPerson } from './people-view.ts';
import type { KeptPeople, KnownRoom } from './session-options.ts';

/** What shows that a person is in the room: their entry among those who are present, a message or a receipt. */
export type SignOfPerson = {
  readonly participant: string;
  readonly at: Seconds;
  readonly name?: string | undefined;
  /** When the person chose that name, in milliseconds. Without it, they had it at the time of the sign. */
  readonly nameAt?: number | undefined;
  /** The credential has been checked, and names the device. */
  readonly pass?: { readonly device: string; readonly credential: NostrEvent } | undefined;
};

/** The people whom this device has seen in the room, also on earlier visits. Members who only read are known by nothing else. */
export type SeenPeople = {
  /** `isCurrent` says that the person used the room's present key. */
  saw(sign: SignOfPerson, isCurrent: boolean): void;
  /** Each with the name that they gave last, without blocked people. The same array until it changes. */
  named(): readonly NamedPerson[];
  /** Call this when the room has another key, or other members. */
  moved(): void;
  /** Call this when a person was blocked or unblocked. */
  blocksChanged(): void;
  /** Keeps what is not kept yet. */
  close(): void;
};

export type SeenPeopleNeeds = {
  /** The people of earlier visits, and those whom other windows have kept since. */
  readonly kept: KnownRoom['people'];
  readonly known: KnownEpochs;
  readonly directory: CredentialDirectory | undefined;
  /** Whether this device keeps the room, and makes copies of new keys for the others. */
  readonly keepsRoom: boolean;
  isBlocked(participant: string): boolean;
  /** Without it, the people are forgotten with the visit. */
  readonly keep: ((people: KeptPeople) => void) | undefined;
};

type Seen = Pick<KeptPeople['people'][number], 'name' | 'nameAt'>;

/** A rekey with so many members is still short enough for relays. */
export const MOST_SEEN = 500;
/** A rekey has copies for no more devices of members who are away. */
const MOST_DEVICES = 64;
/** Many people are seen at once when a room is opened. */
const KEEP_AFTER_MS = 1000;

export function createSeenPeople(clock: Clock, needs: SeenPeopleNeeds): SeenPeople {
  const { known, directory, keepsRoom, isBlocked, keep } = needs;
  const { state, membership, rivals } = known;
  const people = new Map<string, Seen>();
  let named: readonly NamedPerson[] | null = null;
  const keeping = createTimer(clock, write);

  function add(participant: string, seen: Seen): void {
    people.set(participant, seen);
    named = null;
    if (people.size <= MOST_SEEN) return;
    // a member could announce thousands of made-up people, who displace each other: those who were here before them stay, and so
    // do those who come after them
    const [middle = ''] = [...people.keys()].slice(MOST_SEEN / 2);
    people.delete(middle);
  }

  /** Returns whether the person is new here, or has another name now. */
  function take(participant: string, { name, nameAt }: Seen): boolean {
    const before = people.get(participant);
    if (before && (name === null || nameAt < before.nameAt)) return false;
    if (before?.name === name) {
      people.set(participant, { name, nameAt });
      return false;
    }
    add(participant, { name, nameAt });
    return true;
  }

  function takeKept(): void {
    const kept = needs.kept?.();
    for (const { participant, name, nameAt, hasKey } of kept?.people ?? []) {
      // made-up people who were displaced here must not come back in the place of others
      if (people.size < MOST_SEEN || people.has(participant)) take(participant, { name, nameAt });
      if (hasKey && kept?.keyId === state.current.id) membership.saw(participant);
    }
    for (const { device, credential, seen } of kept?.devices ?? []) directory?.saw(device, credential, seen);
  }

  function write(): void {
    if (!keep) return;
    takeKept();
    keep(toKeep());
  }

  function toKeep(): KeptPeople {
    // removed people who have the room's key may have returned under other names
    const mayBelong = rivals.lostRemoval() === null;
    return {
      epoch: state.current.epoch,
      keyId: state.current.id,
      people: Array.from(people, ([participant, { name, nameAt }]) => ({
        participant,
        name,
        nameAt,
        hasKey: mayBelong && membership.wasSeen(participant) && !membership.removed.has(participant),
      })),
      devices: keepsRoom && directory ? directory.recent(SELDOM_SECONDS).slice(0, MOST_DEVICES) : [],
    };
  }

  function changed(): void {
    if (keep) keeping.setOnce(KEEP_AFTER_MS);
  }

  /** Returns whether there is something new to keep. Most signs bear a pass that is known. */
  function takePass({ device, credential }: NonNullable<SignOfPerson['pass']>, at: Seconds): boolean {
    const before = directory?.credentialFor(device);
    directory?.saw(device, credential, at);
    return keepsRoom && directory?.credentialFor(device) !== before;
  }

  takeKept();
  return {
    saw({ participant, at, name = null, nameAt = at * 1000, pass }, isCurrent) {
      if (membership.removed.has(participant)) return;
      const isOther = take(participant, { name, nameAt: name === null ? 0 : nameAt });
      const isNew = isCurrent && !membership.wasSeen(participant);
      if (isCurrent) membership.saw(participant);
      const hasNewPass = pass !== undefined && takePass(pass, at);
      if (isOther || isNew || hasNewPass) changed();
    },
    named() {
      named ??= Array.from(people, ([participant, { name }]) => ({ participant, name })).filter(
        ({ participant }) => !isBlocked(participant),
      );
      return named;
    },
    moved: changed,
    blocksChanged() {
      named = null;
    },
    close() {
      if (keeping.isSet) write();
      keeping.stop();
    },
  };
}
