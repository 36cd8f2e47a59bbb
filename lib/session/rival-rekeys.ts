import type { NostrEvent } from '../nostr/event.ts';
import type { EpochGrant } from '../room/epochs/epoch-request-wire.ts';
import type { EpochState, HeldEpoch } from './epoch-state.ts';
import type { Membership } from './membership.ts';
import type { ReadRekey, RekeyLedger } from './rekey-ledger.ts';

/**
 * Two devices of the room's authority may change its key without having heard of each other. Only one of the keys counts, but
 * both changes may have removed people. Whoever was removed by one may have come to the other device under a new name, and
 * stand on its list.
 *
 * So the newest list on the way to the room's present key tells who belongs, and a removal of which its maker had not heard has
 * to name them as well.
 */
export type RivalRekeys = {
  /** A removal that did not count, and that no change has made up for. While there is one, the removed have the room's key. */
  lostRemoval(): ReadRekey | null;
  /** Everybody who gets the next key. */
  nextMembers(): readonly string[];
  /** This device is about to publish a rekey. Its list of members may be too long to travel. */
  made(rekey: NostrEvent): void;
  isOwn(rekey: ReadRekey): boolean;
  /** The authority gave this device a key, and said who belongs. */
  given(grant: Grant): void;
  /** Takes over who belongs. To be called whenever rekeys were read. */
  settle(): void;
};

type Grant = Pick<EpochGrant, 'removed' | 'members'> & { readonly key: HeldEpoch };

/** `membership` is as this device left it on its last visit. */
export function createRivalRekeys(
  ledger: Pick<RekeyLedger, 'read'>,
  state: Pick<EpochState, 'at'>,
  membership: Membership,
): RivalRekeys {
  const before = membership.members();
  /** By the ids of own rekeys. */
  const ownLists = new Map<string, readonly string[]>();
  const grants = new Map<HeldEpoch, Grant>();

  const listOf = ({ event, notice }: ReadRekey) => notice.members ?? ownLists.get(event.id);

  /** Where this device does not hold the epoch, nothing speaks against it. */
  function counts({ epoch, event, notice }: ReadRekey): boolean {
    const [held] = state.at(epoch);
    // without a promise of the secret nobody can tell to which rekey a key belongs
    return !held || held.rekey?.id === event.id || (!held.rekey && !notice.commit);
  }

  const rekeysUntil = (epoch: number) => ledger.read().filter((rekey) => rekey.epoch <= epoch && counts(rekey));
  const grantUntil = (epoch: number) =>
    [...grants.values()].findLast(({ key }) => key.epoch <= epoch && state.at(key.epoch)[0] === key);

  /** The removals that no change up to that epoch has taken in. */
  function unheardUntil(epoch: number): readonly ReadRekey[] {
    const heard = new Set(rekeysUntil(epoch).flatMap(({ notice }) => notice.removed));
    for (const participant of grantUntil(epoch)?.removed ?? []) heard.add(participant);
    return ledger.read().filter(({ notice }) => notice.removed.some((participant) => !heard.has(participant)));
  }

  function newestList(until: number) {
    const rekey = rekeysUntil(until).findLast(listOf);
    const grant = grantUntil(until);
    if (grant?.members && grant.key.epoch >= (rekey?.epoch ?? 0)) {
      return { epoch: grant.key.epoch, names: grant.members };
    }
    return rekey && { epoch: rekey.epoch, names: listOf(rekey) ?? [] };
  }

  /** Where its list was too long to travel, everybody who belonged before. */
  const namedBy = (removal: ReadRekey) => listOf(removal) ?? newestList(removal.epoch - 1)?.names;

  const lostRemoval = () => unheardUntil(Number.POSITIVE_INFINITY)[0] ?? null;

  /** Those who were only seen may be the removed under another name, as long as these have the key. */
  const nextMembers = () => (lostRemoval() ? membership.members() : membership.everybody());

  return {
    lostRemoval,
    nextMembers,
    made: ({ id }) => void ownLists.set(id, nextMembers()),
    isOwn: ({ event }) => ownLists.has(event.id),
    given: (grant) => void grants.set(grant.key, grant),
    settle() {
      const newest = newestList(Number.POSITIVE_INFINITY);
      if (!newest) return;
      const others = unheardUntil(newest.epoch).flatMap((removal) => {
        const names = namedBy(removal);
        return names ? [new Set(names)] : [];
      });
      const named = newest.names.filter((participant) => others.every((names) => names.has(participant)));
      // people let others in as well, who stand on no list until the authority has seen them
      const onLists = new Set(ledger.read().flatMap((rekey) => listOf(rekey) ?? []));
      membership.list([...named, ...before.filter((participant) => !onLists.has(participant))]);
    },
  };
}
