/*
 * Checks when an approved request about a lost device holds a group, and when the records behind
 * the answer clash so that the persona ends. The constants build an add, the removal that followed
 * it and the proof that ties the two together; `gone` joins them into a situation in which the
 * device is out. Table rows replace fields of `gone`, and `isHeld` writes the result into a new
 * journal before it asks. The last test goes through the removals themselves, with a journal that
 * already holds many.
 */
import { expect, test } from 'vitest';
import { InvalidVaultError } from '../custody/types.ts';
import type { GroupMember } from '../engine/types.ts';
import type { PendingAdd } from '../rooms/pending-adds.ts';
import type { OpenRoom } from '../rooms/room-calls.ts';
import { agreedInbox } from './agreed-inbox-fixture.ts';
import { hasCompromisedDevice } from './compromised.ts';
import type { ApprovedRoomRemoval } from './keeper-approval.ts';
import type { KeeperInboxState, RevocationPrompt } from './keeper-inbox.ts';
import { type RemovalEntry, readMembershipJournal, writeMembershipJournal } from './membership-journal.ts';
import { createOfflineGroup } from './offline-group-fixture.ts';
import { priorAddRemovalProof } from './prior-removal.ts';
import { encodeRemoval } from './removal.ts';
import { createMemoryTurn, id, kay, memberWith, otherDevice, T } from './revocation-fixture.ts';

const [agreed] = agreedInbox.prompts as [RevocationPrompt];
const [approved] = (agreed.approval?.rooms ?? []) as [ApprovedRoomRemoval];
const { session, member } = approved;
/**
 * The outcome `no-live` in an approved prompt holds each of its rooms, whatever became of the add.
 * It is left out here so that the other rules can decide.
 */
const { grantOutcomes: _, ...prompt } = agreed;

/** The same inbox, with another answer about the only group. */
function inboxWith(room: Partial<ApprovedRoomRemoval>, about: object = {}): KeeperInboxState {
  const approval = { ...agreed.approval, rooms: [{ ...approved, ...room }], ...about };
  return { ...agreedInbox, prompts: [{ ...prompt, approval } as RevocationPrompt] };
}

type Situation = {
  readonly removals: readonly RemovalEntry[];
  readonly inbox: KeeperInboxState;
  readonly adds: readonly PendingAdd[];
  readonly members: readonly GroupMember[];
  readonly keeper: string;
  readonly persona: string;
};

async function isHeld({ removals, inbox, adds, members, keeper, persona }: Situation): Promise<boolean> {
  const { turn } = createMemoryTurn();
  await writeMembershipJournal(turn, { version: 1, removals, requests: [], inbox });
  // Has just the fields that `hasCompromisedDevice` reads, hence the cast.
  const room = { session: { id: session, members }, record: { keeper, pendingAdds: adds } } as unknown as OpenRoom;
  return hasCompromisedDevice(turn, persona, room);
}

const place = { recordId: id(51), mailbox: id(52), envelopeHash: id(53), attempt: 0 };
const { leafId, homeBox, identity, device, bindingExpiresAt } = member;
const proposed: PendingAdd = {
  identity,
  device,
  credentialId: id(54),
  credentialExpiresAt: T,
  bindingExpiresAt,
  route: { packageId: id(55), welcomeMailbox: id(56), homeBox, leafId, expiresAt: T },
  proposal: { ...place, epoch: '3', generation: '4' },
};
const readback = { kind: 'proposal-committed', envelopeHash: id(53), generation: '5' } as const;
const added: PendingAdd = { ...proposed, readback };
/**
 * `compromised` is false, so the journal's own removals hold nothing and the answer hangs on the
 * request alone. `createdAt` is `T`, before the approval at `T + 50`, as a prior removal has to
 * be.
 */
const removal: RemovalEntry = {
  operation: id(57),
  session,
  kind: 'device',
  target: leafId,
  compromised: false,
  createdAt: T,
  attempts: 1,
  failure: null,
  journal: encodeRemoval({ mls: 'Committed', credential: 'Unchanged', grants: [] }),
};
const proof = priorAddRemovalProof(removal, added);

/** The device was added and removed again, before Ann has missed it. */
const provenBy = (priorRemoval = proof) => inboxWith({ action: 'ledger-only', pendingAdd: proposed, priorRemoval });
/**
 * The one member left has another device, so the lost one is not found among the members and the
 * proof is what decides.
 */
const gone: Situation = {
  removals: [removal],
  inbox: provenBy(),
  adds: [added],
  members: [memberWith({ leafId: id(6), device: otherDevice })],
  keeper: kay,
  persona: kay,
};

/** A removal that is not the proven one, though the proof was made for it. */
const otherwise = (changes: Partial<RemovalEntry>): Partial<Situation> => {
  const other = { ...removal, ...changes };
  // Made anew from the changed removal, since an old proof would already fail with `CHANGED`. The
  // operation stays, as the removal is looked up by it.
  return { removals: [other], inbox: provenBy(priorAddRemovalProof(other, added)) };
};
const open = encodeRemoval({ mls: 'Pending', credential: 'Unchanged', grants: [] });

// An add is found by its member, not by its proposal, so a new epoch changes nothing, and one no
// longer in the record cannot come in. Without a readback it still can, whatever removal there is.
// A member counts by identity and device alone: `id(7)` is another leaf, and still holds the
// group.
test.each<[string, Partial<Situation>, boolean]>([
  ['that was removed before', {}, false],
  [
    'whose proposal had to be made again',
    { adds: [{ ...added, proposal: { ...place, epoch: '4', generation: '4' } }] },
    false,
  ],
  ['whose proposal was dropped', { inbox: inboxWith({ pendingAdd: proposed }), removals: [], adds: [] }, false],
  ['that may still come in', { adds: [proposed] }, true],
  ['that is a member again', { members: [memberWith({ leafId: id(7), pending: true })] }, true],
  ['of whose removal nothing is known', { removals: [] }, true],
  [
    'of which the keeper could not tell whether it was added',
    { inbox: inboxWith({}, { unresolvedLegacyAddRooms: [session] }) },
    true,
  ],
  ['whose grant may be live after all', { inbox: agreedInbox }, true],
])('a lost device %s keeps its group from being written in: %s', async (_, changes, held) => {
  expect(await isHeld({ ...gone, ...changes })).toBe(held);
});

const CHANGED = 'The frozen prior Add removal or readback changed';
const REPLACED = 'The frozen prior Add removal changed or disappeared';

// The approval is at `T + 50`, so a removal made at `T + 51` cannot be a prior one. The last two
// rows fail before the proof is looked at.
test.each<[string, Partial<Situation>, string]>([
  ['is made up', { inbox: provenBy({ ...proof, recordDigest: id(60) }) }, CHANGED],
  ['was made for another add', { adds: [{ ...added, readback: { ...readback, generation: '6' } }] }, CHANGED],
  ['is about a removal that has changed since', { removals: [{ ...removal, attempts: 2 }] }, CHANGED],
  ['comes from another group', otherwise({ session: id(61) }), REPLACED],
  ['is about another leaf', otherwise({ target: id(6) }), REPLACED],
  ['is younger than the approval', otherwise({ createdAt: T + 51 }), REPLACED],
  ['is about a removal that does not count yet', otherwise({ journal: open }), 'not the exact genuine Committed'],
  ['lies in the inbox of another keeper', { persona: otherDevice }, 'belongs to another persona'],
  ['is about a group of another keeper', { keeper: otherDevice }, 'no longer matches its room'],
])('a proof of removal ends the persona when it %s', async (_, changes, damage) => {
  // Run once and awaited twice, so that the kind of error and its sentence are checked on the same
  // failure.
  const judged = isHeld({ ...gone, ...changes });
  await expect(judged).rejects.toThrow(InvalidVaultError);
  await expect(judged).rejects.toThrow(damage);
});

test('a removal that proves a device to be out stays as it is, and in the journal', async () => {
  const { turn } = createMemoryTurn();
  // With `removal` these make 64 entries, so that the new plan pushes one out.
  const others = Array.from({ length: 63 }, (_, number) => ({ ...removal, operation: id(100 + number) }));
  await writeMembershipJournal(turn, { version: 1, removals: [removal, ...others], requests: [], inbox: provenBy() });
  const members = [memberWith({ leafId: id(6) })];
  const { removals, custody } = createOfflineGroup(turn, kay, members);

  // Another credential state would change the record from which the proof was made, so it is
  // refused.
  expect(await removals.setRemovalCredential(custody, session, removal.operation, 'Revoked')).toEqual({
    state: 'refused',
    reason: 'frozen-removal',
  });
  const plan = { operation: id(62), members, compromised: false, grants: [] };
  expect(await removals.removeDevice(custody, session, id(6), plan)).toMatchObject({ state: 'active' });
  const kept = (await readMembershipJournal(turn)).removals.map(({ operation }) => operation);
  // `removal` comes first, yet the entry after it gives way, because the inbox still needs
  // `removal` for its proof. That leaves 1 + 62 + 1, again 64.
  expect(kept).toEqual([removal, ...others.slice(1), plan].map(({ operation }) => operation));
});
