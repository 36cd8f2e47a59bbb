import type { Seconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { EpochGrant } from '../room/epochs/epoch-request-wire.ts';
import type { EpochState, HeldEpoch } from './epoch-state.ts';
import type { Membership } from './membership.ts';
import type { ReadRekey, RekeyLedger } from './rekey-ledger.ts';

/**
 * Two devices of the room's authority may change its key without knowing of each other's change. Only one of the keys counts,
 * but both changes may have removed people. A person whom one device removed may have come to the other one under a new name,
 * and be on its list of members.
 *
 * So the members are those on the newest list that led to the room's present key. The author of that list may not have known of
 * a removal. Then the removal must be repeated.
 */
export type RivalRekeys = {
  /**
   * A removal that lost to a rival, and that no later rekey has repeated. While there is one, the removed people have the
   * room's key.
   */
  lostRemoval(): ReadRekey | null;
  /** Everybody who gets the next key. */
  nextMembers(): readonly string[];
  /** Everybody who was removed, those of the latest changes first. */
  removed(): ReadonlySet<string>;
  /** This device is about to publish a rekey. Its list of members may be too long to send. */
  made(rekey: NostrEvent): void;
  isOwn(rekey: ReadRekey): boolean;
  /**
   * This rekey ended another key than the one that this device has of that number. The rekeys that led to the other key may be gone from all
   * relays.
   */
  branched(rekey: NostrEvent): void;
  /** The authority has given this device a key, and a list of members. */
  given(grant: Grant): void;
  /** Updates the members. Call this whenever rekeys were read. */
  settle(): void;
};

type Grant = Pick<EpochGrant, 'removed' | 'members'> & { readonly key: HeldEpoch };

/** `membership` is the state from this device's last visit. */
export function createRivalRekeys(
  ledger: Pick<RekeyLedger, 'read'>,
  state: Pick<EpochState, 'at' | 'current'>,
  membership: Membership,
): RivalRekeys {
  const lastVisit = { epoch: state.current.epoch, members: membership.members() };
  /** By the ids of this device's own rekeys. */
  const ownLists = new Map<string, readonly string[]>();
  const grants = new Map<HeldEpoch, Grant>();
  /** The ids of rekeys that ended another key than this device had. */
  const branches = new Set<string>();

  const listOf = ({ event, notice }: ReadRekey) => notice.members ?? ownLists.get(event.id);

  /** When this device does not hold the epoch, the rekey counts. */
  function counts({ epoch, event, notice }: ReadRekey): boolean {
    const [held] = state.at(epoch);
    // without a commitment to the secret, it is impossible to tell to which rekey a key belongs
    return !held || held.rekey?.id === event.id || (!held.rekey && !notice.commit);
  }

  /** Other devices may know nothing of the rekeys before the last branch, except for what its own rekey repeats. */
  function rekeysUntil(epoch: number): readonly ReadRekey[] {
    const counting = ledger.read().filter(counts);
    const from = counting.findLast(({ event }) => branches.has(event.id))?.epoch ?? 0;
    return counting.filter((rekey) => rekey.epoch >= from && rekey.epoch <= epoch);
  }

  const grantUntil = (epoch: number) =>
    [...grants.values()].findLast(({ key }) => key.epoch <= epoch && state.at(key.epoch)[0] === key);

  /** The removals that no rekey up to that epoch has included. */
  function unheardUntil(epoch: number): readonly ReadRekey[] {
    const heard = new Set(
      rekeysUntil(epoch).flatMap(({ notice }) => [...notice.removed, ...(notice.removedBefore ?? [])]),
    );
    for (const participant of grantUntil(epoch)?.removed ?? []) heard.add(participant);
    return ledger.read().filter(({ notice }) => notice.removed.some((participant) => !heard.has(participant)));
  }

  function newestList(until: Seconds) {
    const rekey = rekeysUntil(until).findLast(listOf);
    const grant = grantUntil(until);
    if (grant?.members && grant.key.epoch >= (rekey?.epoch ?? 0)) {
      return { epoch: grant.key.epoch, names: grant.members };
    }
    return rekey && { epoch: rekey.epoch, names: listOf(rekey) ?? [] };
  }

  /** When the removal's own list was too long to send, everybody who belonged before. */
  const namedBy = (removal: ReadRekey) => listOf(removal) ?? newestList(removal.epoch - 1)?.names;

  /**
   * The people of the last visit whom other members had admitted, and whom the authority has not seen yet. Empty when this device cannot
   * read a later change, because that may have removed them.
   */
  function unlisted(): readonly string[] {
    const changes = ledger.read();
    const opened = new Set(changes.map(({ epoch }) => epoch));
    for (let { epoch } = state.current; epoch > lastVisit.epoch; epoch--) if (!opened.has(epoch)) return [];
    const listed = new Set(changes.flatMap((rekey) => listOf(rekey) ?? []));
    return lastVisit.members.filter((participant) => !listed.has(participant));
  }

  const lostRemoval = () => unheardUntil(Number.POSITIVE_INFINITY)[0] ?? null;

  /** People who were only seen may be removed ones under another name, as long as these have the key. */
  const nextMembers = () => (lostRemoval() ? membership.members() : membership.everybody());

  return {
    lostRemoval,
    nextMembers,
    removed: () =>
      new Set([
        ...ledger
          .read()
          .toReversed()
          .flatMap(({ notice }) => notice.removed),
        ...membership.removed,
      ]),
    made: ({ id }) => void ownLists.set(id, nextMembers()),
    isOwn: ({ event }) => ownLists.has(event.id),
    branched: ({ id }) => void branches.add(id),
    given: (grant) => void grants.set(grant.key, grant),
    settle() {
      const newest = newestList(Number.POSITIVE_INFINITY);
      if (!newest) return;
      const others = unheardUntil(newest.epoch).flatMap((removal) => {
        const names = namedBy(removal);
        return names ? [new Set(names)] : [];
      });
      const named = newest.names.filter((participant) => others.every((names) => names.has(participant)));
      membership.list([...named, ...unlisted()]);
    },
  };
}
