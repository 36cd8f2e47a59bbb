import type { NostrEvent } from '../nostr/event.ts';
import type { RekeyNotice } from '../room/epochs/rekey-reader.ts';
import type { EpochState } from './epoch-state.ts';
import type { Membership } from './membership.ts';
import type { ReadRekey, RekeyLedger } from './rekey-ledger.ts';

/**
 * Two devices of the room's authority may change its key without having heard of each other. Only one of the keys counts, but
 * both changes say something of people. Whoever was removed by one may have come to the other device under a new name, and
 * stand on its list.
 */
export type RivalRekeys = {
  /** A removal that did not count, and that no change has made up for. While there is one, the removed have the room's key. */
  lostRemoval(): ReadRekey | null;
  /** Everybody who gets the next key. */
  nextMembers(): readonly string[];
  /** This device is about to publish a rekey. Its list of members may be too long to travel. */
  made(rekey: NostrEvent): void;
  isOwn(rekey: ReadRekey): boolean;
  /** Takes over the lists of members that count. To be called whenever rekeys were read. */
  settle(): void;
};

type Change = Pick<ReadRekey, 'epoch'> & { readonly notice: Pick<RekeyNotice, 'removed'> };

export function createRivalRekeys(
  ledger: Pick<RekeyLedger, 'read'>,
  state: Pick<EpochState, 'current' | 'at'>,
  membership: Membership,
): RivalRekeys {
  /** By the ids of own rekeys: who became a member with them. */
  const newcomers = new Map<string, readonly string[]>();
  const listOf = ({ event, notice }: ReadRekey) => notice.members ?? newcomers.get(event.id) ?? [];

  /** Where this device does not hold the epoch, nothing speaks against it. */
  function counts({ epoch, event, notice }: ReadRekey): boolean {
    const [held] = state.at(epoch);
    // without a promise of the secret nobody can tell to which rekey a key belongs
    return !held || held.rekey?.id === event.id || (!held.rekey && !notice.commit);
  }

  /** The removals of which the device that made a change had not heard: a rival of it was one, or a rival of one before it. */
  function unheardBy({ epoch, notice }: Change): readonly ReadRekey[] {
    const read = ledger.read().filter((rekey) => rekey.epoch <= epoch);
    const before = read.filter((rekey) => rekey.epoch < epoch && counts(rekey));
    const known = new Set([notice, ...before.map((rekey) => rekey.notice)].flatMap(({ removed }) => removed));
    return read.filter((rekey) => rekey.notice.removed.some((participant) => !known.has(participant)));
  }

  /** Another key was given to this device in its place, and relays have not shown yet whom that change removed. */
  const hasHiddenRival = (rekey: ReadRekey) => !counts(rekey) && !state.at(rekey.epoch)[0]?.rekey;

  /** The room went on from another key, of which whoever made this one had not heard. */
  const isAstray = ({ epoch, after }: ReadRekey) => (state.at(epoch - 1)[0]?.id ?? after) !== after;

  /** Whether its list of members counts for nothing. */
  function isVoid(rekey: ReadRekey): boolean {
    if (isAstray(rekey)) return true;
    if (rekey.notice.removed.length > 0) return false;
    const later = hasHiddenRival(rekey) ? ledger.read().filter((each) => each.epoch > rekey.epoch && counts(each)) : [];
    // a list that travelled names everybody: it can only be dropped where another one says who belongs all the same
    return [...unheardBy(rekey), ...later].some(({ notice }) => notice.members || !rekey.notice.members);
  }

  /** Of a removal that was made without hearing of another one, only those count whom that one names as well. */
  function named(rekey: ReadRekey): readonly string[] {
    const others = unheardBy(rekey).flatMap(({ notice }) => (notice.members ? [new Set(notice.members)] : []));
    return listOf(rekey).filter((participant) => others.every((members) => members.has(participant)));
  }

  const lostRemoval = () => unheardBy({ epoch: state.current.epoch + 1, notice: { removed: [] } })[0] ?? null;

  /** Those who were only seen may be the removed under another name, as long as these have the key. */
  const nextMembers = () => (lostRemoval() ? membership.members() : membership.everybody());

  return {
    lostRemoval,
    nextMembers,
    made({ id }) {
      newcomers.set(
        id,
        nextMembers().filter((participant) => !membership.isMember(participant)),
      );
    },
    isOwn: ({ event }) => newcomers.has(event.id),
    settle() {
      const rekeys = ledger.read();
      const voided = new Set(rekeys.filter(isVoid));
      membership.forget(rekeys.flatMap(listOf));
      membership.remember(rekeys.filter((rekey) => !voided.has(rekey)).flatMap(named));
    },
  };
}
