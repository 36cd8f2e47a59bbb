import type { ClientState } from 'ts-mls';
import { fromHex, isSameBytes } from '../../crypto/bytes.ts';
import type { LeafBinding } from '../formats/leaf-binding.ts';
import type { Group, LeftEpoch } from './group.ts';
import { leavesOf } from './leaf.ts';
import { openOldChange } from './mls.ts';
import { slotOf } from './outbox.ts';
import type { PossibleSplit } from './types.ts';

/**
 * A member with an altered program can make a change that only some members can read. The others stay in the old epoch, and the next change
 * there leads them elsewhere. From then on there are two groups, and each has all members in its list. So a device that could not read a
 * change says so, until it has heard all others in newer epochs. One that has followed a change goes on looking for another one at the later
 * attempts of the slot that it has left.
 *
 * Cem can read Mallory's change, and Ann cannot. Cem follows it. Ann signs her next update in the old epoch, and Cem's device finds that there.
 *
 * For this, a device keeps the keys that open changes of an old epoch when those of its texts are long gone. A thief who has them learns who
 * has changed or written something then, and not what was written. They go once all members were heard, and after two weeks at the latest.
 */

/** Members who write renew their binding each week, by a change. */
const KEPT_SECONDS = 1_209_600;
const MOST_EPOCHS = 32;
/** The most keys in all of them. */
const MOST_KEYS = 2048;

type OldEpochs = Pick<Group, 'heard' | 'left' | 'split'>;
type Present = OldEpochs & Pick<Group, 'state'>;

/** What is known of the others when the device enters the epoch of `next`. `author` is the leaf of the member whose change leads there. */
export function leaveEpoch(group: Group, next: ClientState, author: string, now: number): OldEpochs {
  const { state, places, attempt, split } = group;
  const { epoch } = next.groupContext;
  const [before, after] = [leavesOf(state.ratchetTree), leavesOf(next.ratchetTree)];
  const hasStillPlace = ({ place }: { readonly place: number }) => isSameMember(before.get(place), after.get(place));

  const heard = new Map<string, bigint>();
  for (const [place, { leafId }] of after) {
    const isThere = leafId === author || !hasStillPlace({ place });
    heard.set(leafId, isThere ? epoch : (group.heard.get(leafId) ?? 0n));
  }
  const members = [...before].flatMap(([place, { signatureKey }]) => {
    const changes = state.secretTree[2 * place]?.handshake;
    const isOwn = place === state.privatePath.leafIndex;
    return changes && !isOwn ? [{ place, signatureKey: fromHex(signatureKey), changes }] : [];
  });
  const ended: LeftEpoch = {
    slot: slotOf(places),
    attempt: attempt + 1,
    leftAt: now,
    followed: next.confirmationTag,
    context: state.groupContext,
    senderDataSecret: state.keySchedule.senderDataSecret,
    members,
  };
  // a removed member can still sign changes of old epochs
  const left = [...group.left, ended].map((each) => ({ ...each, members: each.members.filter(hasStillPlace) }));
  return withoutSettled({ state: next, heard, left, split });
}

const isSameMember = (one: LeafBinding | undefined, other: LeafBinding | undefined): boolean =>
  one !== undefined && one.leafId === other?.leafId && one.device === other.device;

/** Notes that a member has written in this epoch, and so has followed out of all earlier ones. */
export function withHeard<T extends Present>(group: T, leafId: string, epoch: bigint): T {
  if (epoch <= (group.heard.get(leafId) ?? 0n)) return group;
  const heard = new Map(group.heard).set(leafId, epoch);
  return { ...group, ...withoutSettled({ ...group, heard }) };
}

/** Takes what came first for the next attempt of a slot that the device has left. Anybody can put anything there. */
export async function lookBack(group: Group, slot: string, envelope: Uint8Array): Promise<Group> {
  const old = group.left.find((each) => each.slot === slot);
  if (!old) return group;
  const next = passAttempt(group, slot, old.attempt + 1);
  const change = await openOldChange(old, envelope);
  const other = change && leavesOf(group.state.ratchetTree).get(change.place);
  // every member can put the change that was followed there once more
  if (!other || isSameBytes(change.confirmationTag, old.followed)) return next;
  return withSplit(next, old.context.epoch, other.leafId);
}

/** Notes that others may have followed this member's change out of that epoch, and this device has not. */
export const withSplit = (group: Group, epoch: bigint, by: string): Group => ({
  ...group,
  ...withoutSettled({ ...group, split: { epoch, by } }),
});

export function possibleSplitIn({ state, heard, split }: Present): PossibleSplit | null {
  return split && { by: split.by, unheard: unheardSince(split.epoch, state, heard) };
}

export const passAttempt = (group: Group, slot: string, attempt: number): Group => ({
  ...group,
  left: group.left.map((each) => (each.slot === slot ? { ...each, attempt } : each)),
});

/** The very same group when all that it keeps is young enough. */
export function withoutOld(group: Group, now: number): Group {
  const left = group.left.filter(({ leftAt }) => now < leftAt + KEPT_SECONDS);
  return left.length === group.left.length ? group : { ...group, left };
}

/** The leaves of all others whom the device has heard in no later epoch. */
const unheardSince = (epoch: bigint, { ratchetTree, privatePath }: ClientState, heard: Group['heard']): string[] =>
  [...leavesOf(ratchetTree)].flatMap(([place, { leafId }]) =>
    place !== privatePath.leafIndex && (heard.get(leafId) ?? 0n) <= epoch ? [leafId] : [],
  );

/**
 * Drops the epochs out of which all others are known to have followed. Nor does the device look at those before a split: a member who was
 * not heard since an earlier epoch was not heard since the split either.
 */
function withoutSettled({ state, heard, left, split }: Present): OldEpochs {
  const isOpen = (epoch: bigint) => unheardSince(epoch, state, heard).length > 0;
  const open = left.filter(({ context: { epoch } }) => (!split || epoch > split.epoch) && isOpen(epoch));
  return { heard, left: newestOf(open), split: split && isOpen(split.epoch) ? split : null };
}

function newestOf(epochs: readonly LeftEpoch[]): readonly LeftEpoch[] {
  let keys = 0;
  const first = epochs.findLastIndex(({ members }) => {
    keys += members.length;
    return keys > MOST_KEYS;
  });
  return epochs.slice(first + 1).slice(-MOST_EPOCHS);
}
