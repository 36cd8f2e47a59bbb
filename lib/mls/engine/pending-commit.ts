import type { ClientState, Proposal } from 'ts-mls';
import { decodeKeyPackage } from 'ts-mls/keyPackage.js';
import { isSameBytes } from '../../crypto/bytes.ts';
import type { LeafBinding } from '../formats/leaf-binding.ts';
import { engineError } from './engine-error.ts';
import type { Change, Group, PendingCommit, WaitingText } from './group.ts';
import { leavesOf, ownLeafOf } from './leaf.ts';
import { leaveEpoch, withSplit } from './left-epochs.ts';
import { EPOCHS_KEPT, exportSecret, makeCommit, takeCommit, withEndedEpoch } from './mls.ts';
import { mailboxOf, sealTexts, slotOf } from './outbox.ts';
import { adminSetCommitment, adminsExtension, adminsOf, mayRenew } from './roles.ts';
import type { GroupEvent } from './types.ts';

/**
 * Who is in changes by commits, and each epoch has one. Its slot at the home server says whose came first. Until then, the own commit
 * waits beside the old state, whatever else happens: it may have been sent, and the others may follow it.
 *
 * Ann removes Cem while Ben adds Dan, and Ben is first. Ann's device takes Ben's commit from the old state, and makes its own again
 * in the new epoch. Had Ben removed Cem as well, it would be dropped.
 */

type Settled = {
  /** Null when this device is no longer in. */
  readonly group: Group | null;
  readonly isAccepted: boolean;
  readonly events: readonly GroupEvent[];
};

export async function proposeChange(group: Group, change: Change, now: number): Promise<Group> {
  if (group.pending) throw engineError('CommitPending');
  const pending = await commitTo(group.state, change, now);
  if (!pending) throw engineError('NotAllowed');
  return { ...group, pending };
}

/** What came first for the present attempt of this epoch's slot. */
export async function settleSlot(group: Group, envelope: Uint8Array, now: number): Promise<Settled> {
  const { pending, state } = group;
  if (pending && isSameBytes(pending.envelope, envelope)) {
    const next = await enterEpoch(group, withEndedEpoch(pending.next, state), ownLeafOf(state)?.leafId ?? '', now);
    const accepted = {
      type: 'CommitAccepted',
      kind: pending.change.type,
      epoch: next.state.groupContext.epoch,
    } as const;
    const events = [accepted, ...whoChanged(state, next.state)];
    return { group: await sealTexts(withWelcomes(next, pending)), isAccepted: true, events };
  }

  const taken = await takeCommit(state, envelope);
  const { author: leafId } = taken;
  if (!taken.isAccepted) {
    const next = nextAttempt({ ...group, state: taken.state });
    const told = leafId ? withSplit(next, state.groupContext.epoch, leafId) : next;
    return { group: told, isAccepted: false, events: redeposited(group) };
  }
  if (taken.state.groupActiveState.kind !== 'active') {
    return {
      group: null,
      isAccepted: true,
      events: [{ type: 'Removed' }, ...[...byLeafId(state).values()].map(memberRemoved)],
    };
  }
  const next = await enterEpoch(group, taken.state, leafId ?? '', now);
  const events = whoChanged(state, next.state);
  if (!pending) return { group: await sealTexts(next), isAccepted: true, events };

  // a step that failed for the own change would leave this device in the old epoch for good
  const again = await commitTo(next.state, pending.change, now).catch(() => null);
  const kind = pending.change.type;
  const leafIds = pending.change.type === 'Add' ? pending.change.newcomers.map(({ route }) => route.leafId) : [];
  const told: GroupEvent = again
    ? { type: 'CommitRemade', kind, epoch: next.state.groupContext.epoch }
    : { type: 'CommitDropped', kind, leafIds };
  return { group: await sealTexts({ ...next, pending: again }), isAccepted: true, events: [...events, told] };
}

/** Moves on to the next attempt of a slot, when the member who was first had no right to the commit. */
export const nextAttempt = (group: Group, attempt = group.attempt + 1): Group => ({ ...group, attempt });

export const redeposited = ({ pending, places, attempt }: Group, next = attempt + 1): readonly GroupEvent[] =>
  pending ? [{ type: 'CommitRedeposited', slot: slotOf(places), attempt: next }] : [];

/** The secret from which the mailboxes and slots of an epoch are derived, for members who follow into it and for newcomers. */
export const placesOf = (state: ClientState): Promise<Uint8Array> => exportSecret(state, 'quendle places');

/** `author` is the leaf of the member whose change has led there. */
async function enterEpoch(group: Group, state: ClientState, author: string, now: number): Promise<Group> {
  const own = ownLeafOf(group.state)?.leafId ?? '';
  const ended = { epoch: group.state.groupContext.epoch, mailbox: mailboxOf(group.places, own), endedAt: now };
  const again = (text: WaitingText): WaitingText => ({ ...text, envelope: null });
  const members = byLeafId(state);
  const { heard, left, split } = leaveEpoch(group, state, author, now);
  return {
    ...group,
    state,
    places: await placesOf(state),
    attempt: 0,
    pending: null,
    texts: group.texts.map(again),
    welcomes: group.welcomes.filter(({ route }) => members.has(route.leafId)),
    ended: [...group.ended, ended].slice(-EPOCHS_KEPT),
    heard,
    left,
    split,
  };
}

const withWelcomes = (group: Group, { change, welcome }: PendingCommit): Group =>
  change.type === 'Add' && welcome
    ? {
        ...group,
        welcomes: [...group.welcomes, ...change.newcomers.map(({ route }) => ({ envelope: welcome, route }))],
      }
    : group;

/** Null when the change makes no sense in this epoch, or is not allowed. */
async function commitTo(state: ClientState, change: Change, now: number): Promise<PendingCommit | null> {
  const proposals = proposalsFor(state, change, now);
  const from = change.type === 'Update' ? withBinding(state, change.binding, now) : state;
  const made = proposals && from && (await makeCommit(from, proposals, now));
  return made && { change, ...made };
}

function proposalsFor(state: ClientState, change: Change, now: number): readonly Proposal[] | null {
  switch (change.type) {
    case 'Add': {
      if (change.newcomers.some(({ route }) => route.expiresAt <= now)) return null;
      return change.newcomers.map(({ keyPackage: bytes }) => {
        const [keyPackage] = decodeKeyPackage(bytes, 0) ?? [];
        if (!keyPackage) throw engineError('ResponseMalformed');
        return { proposalType: 'add', add: { keyPackage } };
      });
    }
    case 'Remove': {
      const leaves = [...leavesOf(state.ratchetTree)];
      const [at, { device } = {}] = leaves.find(([, { leafId }]) => leafId === change.leafId) ?? [];
      if (at === undefined || at === state.privatePath.leafIndex) return null;
      // a device that was invited twice has two places
      const places = leaves.filter(([place, each]) => each.device === device && place !== state.privatePath.leafIndex);
      return places.map(([removed]) => ({ proposalType: 'remove', remove: { removed } }));
    }
    case 'Roles': {
      if (adminSetCommitment(adminsOf(state)) !== change.commitment) return null;
      const extensions = [adminsExtension(change.admins)];
      return [{ proposalType: 'group_context_extensions', groupContextExtensions: { extensions } }];
    }
    case 'Update':
      return [];
  }
}

/** A commit without proposals renews the keys of its author, and takes along what their leaf says by then. */
function withBinding(state: ClientState, binding: Uint8Array, now: number): ClientState | null {
  const at = 2 * state.privatePath.leafIndex;
  const node = state.ratchetTree[at];
  const credential = { credentialType: 'basic', identity: binding } as const;
  if (node?.nodeType !== 'leaf' || !mayRenew(node.leaf.credential, credential, now)) return null;
  return { ...state, ratchetTree: state.ratchetTree.with(at, { ...node, leaf: { ...node.leaf, credential } }) };
}

function whoChanged(before: ClientState, after: ClientState): readonly GroupEvent[] {
  const [old, present] = [byLeafId(before), byLeafId(after)];
  // one commit may remove a member and give their leaf id to a newcomer
  const notIn = (members: typeof old) => (binding: LeafBinding) =>
    members.get(binding.leafId)?.device !== binding.device;
  const added = [...present.values()].filter(notIn(old));
  const removed = [...old.values()].filter(notIn(present));
  return [
    ...added.map(({ leafId, device, credential }): GroupEvent => {
      return { type: 'MemberAdded', leafId, identity: credential.pubkey, device };
    }),
    ...removed.map(memberRemoved),
  ];
}

const memberRemoved = ({ leafId, credential }: LeafBinding): GroupEvent => ({
  type: 'MemberRemoved',
  leafId,
  identity: credential.pubkey,
});

const byLeafId = ({ ratchetTree }: ClientState): ReadonlyMap<string, LeafBinding> =>
  new Map(Array.from(leavesOf(ratchetTree).values(), (binding) => [binding.leafId, binding]));
