/*
 * Records removals in the membership journal and carries them out one device at a time. A plan
 * becomes an entry only if the group still has the leaves that the person saw; driveRemoval then
 * compares the entry with the present members, asks the room to take out the next leaf and notes
 * the answer. Reading the room, changing the group and writing the journal are separate steps, so
 * a removal counts as Committed only when a later reading shows no leaf left. All writes go
 * through record, edit or the noting of observations, each in a turn of its own.
 */
import type { PersonaCoordinator, PersonaTransaction } from '../custody/types.ts';
import type { GroupMember } from '../engine/types.ts';
import type { MlsRoomDriver } from '../rooms/driver.ts';
import { mustHold } from '../rooms/room-error.ts';
import { readMlsRoom } from '../rooms/room-list.ts';
import type { DriverOutcome, RoomCustody, StepReport } from '../rooms/types.ts';
import {
  type MembershipJournal,
  MOST_REMOVAL_ATTEMPTS,
  type RemovalEntry,
  readMembershipJournal,
  writeMembershipJournal,
} from './membership-journal.ts';
import { recordRevocationObservations } from './observations.ts';
import { inPersonTurn } from './person-turn.ts';
import {
  decodeRemoval,
  encodeRemoval,
  leavesToRemove,
  type Removal,
  type RemovalPlan,
  type RemovedGrant,
} from './removal.ts';
import {
  entryOf,
  findIn,
  provenRemovals,
  type RemovalView,
  termsOf,
  viewOf,
  type Wanted,
  withRoom,
} from './removal-entry.ts';
import { approvedPlan, mustBeOwnRequest } from './requested-removal.ts';

/**
 * The step is null when this call gave the group no change to make.
 */
type RemovalStep = { readonly membership: RemovalView; readonly step: StepReport | null };

type RevocationAuthority = { readonly name: string; readonly keeper?: string };

type GrantState = Pick<RemovedGrant, 'grant' | 'state'>;

/** Removals that outlive the program: each goes on where it was, until all has ended that had to. */
interface Removals {
  removeDevice(
    custody: RoomCustody,
    session: string,
    leafId: string,
    plan: RemovalPlan,
  ): Promise<DriverOutcome<RemovalView>>;
  /** Removes a person with all their devices, also those that join meanwhile. */
  removePerson(
    custody: RoomCustody,
    session: string,
    identity: string,
    plan: RemovalPlan,
  ): Promise<DriverOutcome<RemovalView>>;
  /** Removes a member's lost device, as the keeper of the group has agreed to. `request` names what the member has asked. */
  removeRequestedDevice(
    custody: RoomCustody,
    session: string,
    request: string,
    leafId: string,
  ): Promise<DriverOutcome<RemovalView>>;
  /**
   * Only those of this session, in the order of the journal. The room is not read, so this also
   * answers for a group that is not active.
   */
  membership(custody: RoomCustody, session: string): Promise<DriverOutcome<readonly RemovalView[]>>;
  /** The group's name and keeper, for a person who wants to ask that keeper about a lost device. */
  roomRevocationAuthority(custody: RoomCustody, session: string): Promise<DriverOutcome<RevocationAuthority>>;
  /** The members. Notes the person's other devices among them, so that the keeper can be asked about one that is lost. */
  members(custody: RoomCustody, session: string): Promise<DriverOutcome<readonly GroupMember[]>>;
  /** Takes out one device at most. A round has to follow. */
  driveRemoval(custody: RoomCustody, session: string, operation: string): Promise<DriverOutcome<RemovalStep>>;
  /** After it has failed. */
  retryRemoval(custody: RoomCustody, session: string, operation: string): Promise<DriverOutcome<RemovalView>>;
  setRemovalCredential(
    custody: RoomCustody,
    session: string,
    operation: string,
    state: Removal['credential'],
  ): Promise<DriverOutcome<RemovalView>>;
  /**
   * Grants that are not named keep their state. One that the removal does not have refuses the
   * whole call.
   */
  setRemovalGrants(
    custody: RoomCustody,
    session: string,
    operation: string,
    states: readonly GrantState[],
  ): Promise<DriverOutcome<RemovalView>>;
}

type RemovalNeeds = {
  readonly coordinator: PersonaCoordinator;
  readonly rooms: Pick<MlsRoomDriver, 'read' | 'removeAdminInvitationMember'>;
  /** Whole seconds. */
  readonly now: () => number;
};

export function createRemovals({ coordinator, rooms, now }: RemovalNeeds): Removals {
  const inJournal = <T>(
    custody: RoomCustody,
    work: (journal: MembershipJournal, turn: PersonaTransaction) => Promise<T>,
  ): Promise<DriverOutcome<T>> =>
    inPersonTurn(coordinator, custody, async (turn) => work(await readMembershipJournal(turn), turn));

  // Reads, changes and writes one entry within a single turn. The change gets the removal as it is
  // stored now, not as the caller saw it before, so a new state for one part leaves the others as
  // they are. Unless the caller passes `about`, the failure is cleared.
  const edit = (
    custody: RoomCustody,
    session: string,
    operation: string,
    change: (removal: Removal) => Removal,
    about: Partial<Pick<RemovalEntry, 'attempts' | 'failure'>> = { failure: null },
  ) =>
    inJournal(custody, async (journal, turn) => {
      const entry = findIn(journal, session, operation);
      // An approval holds the digest of this entry, and any change to the entry would make the two
      // differ.
      mustHold(!provenRemovals(journal).includes(operation), 'frozen-removal');
      const next = { ...entry, ...about, journal: encodeRemoval(change(decodeRemoval(entry))) };
      // Comparing by identity works because findIn returns the very object from this list.
      const removals = journal.removals.map((each) => (each === entry ? next : each));
      await writeMembershipJournal(turn, { ...journal, removals });
      return viewOf(next);
    });

  // The three ways to plan a removal meet here. `planOf` runs inside the turn, so that a plan
  // drawn from an approval rests on the same journal that is written afterwards.
  async function record(custody: RoomCustody, session: string, wanted: Wanted, planOf: MakePlan) {
    const room = await rooms.read(custody, session);
    if (room.state !== 'active') return room;
    const { members } = room.value;
    const leaves = leavesToRemove(wanted, members);
    return inJournal(custody, async (journal, turn) => {
      const plan = await planOf(journal, turn, members);
      const entry = entryOf(session, wanted, plan, now());
      const before = journal.removals.find(({ operation }) => operation === plan.operation);
      // This comes before the check of the leaves: a plan that is given again gets its entry back
      // even when the device has left the group since. The stored entry is returned, with its
      // progress, and not the new one.
      if (before) {
        mustHold(termsOf(before) === termsOf(entry), 'replay');
        return viewOf(before);
      }
      // Both lists are filtered and sorted alike, so only the affected leaves count. Somebody else
      // who joined since does no harm, but a further device of a person who is to be removed does,
      // and the person has to look again.
      const isAsSeen = JSON.stringify(leaves) === JSON.stringify(leavesToRemove(wanted, plan.members));
      mustHold(leaves.length > 0 && isAsSeen, 'replay');
      if (entry.request) mustBeOwnRequest(entry, custody.vault.persona, await readMlsRoom(turn, session), leaves);
      // withRoom may drop the oldest settled entry, and it refuses when the journal is full and
      // none can go.
      await writeMembershipJournal(turn, { ...journal, removals: [...withRoom(journal), entry] });
      return viewOf(entry);
    });
  }

  return {
    removeDevice: (custody, session, target, plan) =>
      record(custody, session, { kind: 'device', target }, async () => plan),
    removePerson: (custody, session, target, plan) =>
      record(custody, session, { kind: 'person', target }, async () => plan),

    removeRequestedDevice: (custody, session, request, leafId) =>
      record(custody, session, { kind: 'device', target: leafId }, async (journal, turn, members) => {
        const room = await readMlsRoom(turn, session);
        return approvedPlan(journal, custody.vault.persona, room, members, { request, leafId });
      }),

    membership: (custody, session) =>
      inJournal(custody, async ({ removals }) => removals.filter((each) => each.session === session).map(viewOf)),

    async roomRevocationAuthority(custody, session) {
      const room = await rooms.read(custody, session);
      if (room.state !== 'active') return room;
      return inPersonTurn(coordinator, custody, async (turn) => {
        const { name, keeper } = await readMlsRoom(turn, session);
        // The key is left out altogether for a group without a keeper.
        return { name, ...(keeper && { keeper }) };
      });
    },

    async members(custody, session) {
      const room = await rooms.read(custody, session);
      if (room.state !== 'active') return room;
      const { members } = room.value;
      // The members are returned only after the observations are stored. If that fails, the caller
      // does not get the list.
      return inJournal(custody, async (_, turn) => {
        const { keeper } = await readMlsRoom(turn, session);
        await recordRevocationObservations(turn, { sender: custody.vault.persona, keeper, session, members }, now());
        return members;
      });
    },

    async driveRemoval(custody, session, operation) {
      const room = await rooms.read(custody, session);
      if (room.state !== 'active') return room;
      // to a device outside the group, all members seem to be gone
      if (room.value.phase.type !== 'Active') return { state: 'refused', reason: 'not-joined' };
      // The turn ends here, before the group is asked. Each note below opens a new one and reads
      // the entry again.
      const found = await inJournal(custody, async (journal) => viewOf(findIn(journal, session, operation)));
      if (found.state !== 'active') return found;
      const { mls, attempts } = found.value;
      // Chosen from the members of now, so a person's devices that joined after the plan are found
      // too. With two leaves, one drive takes out the lower leafId, the next one after a round the
      // other, and a third notes Committed.
      const [next] = leavesToRemove(found.value, room.value.members);

      const note = (state: Removal['mls'], about?: Partial<Pick<RemovalEntry, 'attempts' | 'failure'>>) =>
        edit(custody, session, operation, (removal) => ({ ...removal, mls: state }), about);
      // a member who was let in again since stays
      if (mls === 'Committed') return withStep(found);
      // Tested before Failed and before the limit: if the leaf has gone in some other way, even a
      // failed removal becomes Committed.
      if (!next) return withStep(await note('Committed'));
      if (mls === 'Failed') return withStep(found);
      // The limit is reached without asking the group again, so the count does not rise.
      if (attempts >= MOST_REMOVAL_ATTEMPTS) return withStep(await note('Failed', { failure: 'AttemptLimit' }));

      const removed = await rooms.removeAdminInvitationMember(custody, session, next.leafId);
      if (removed.state === 'active') {
        // Still Pending, because the change has only been made here and has to go out with the
        // step. Whether it held is seen by the next drive.
        return withStep(await note('Pending', { attempts: attempts + 1 }), removed.value);
      }
      // Only refusals by the engine yield a code: 'engine:TooLarge' gives 'TooLarge', while
      // 'admin-required' gives none and goes back to the caller with the entry untouched.
      const code = removed.state === 'refused' ? /^engine:(\w+)$/.exec(removed.reason)?.[1] : null;
      // another change of this device is not decided yet
      if (code === 'CommitPending') return withStep(found);
      return code ? withStep(await note('Failed', { attempts: attempts + 1, failure: code })) : removed;
    },

    // Only Failed goes back to Pending; a Committed removal stays so. Attempts are not reset, so
    // the limit counts across retries.
    retryRemoval: (custody, session, operation) =>
      edit(custody, session, operation, (removal) => ({
        ...removal,
        mls: removal.mls === 'Failed' ? 'Pending' : removal.mls,
      })),

    setRemovalCredential: (custody, session, operation, credential) =>
      edit(custody, session, operation, (removal) => ({ ...removal, credential })),

    setRemovalGrants: (custody, session, operation, states) =>
      edit(custody, session, operation, (removal) => {
        // If a grant is named twice, the last state wins.
        const next = new Map(states.map(({ grant, state }) => [grant, state]));
        mustHold(
          states.every(({ grant }) => removal.grants.some((each) => each.grant === grant)),
          'malformed',
        );
        const grants = removal.grants.map((each) => ({ ...each, state: next.get(each.grant) ?? each.state }));
        return { ...removal, grants };
      }),
  };
}

type MakePlan = (
  journal: MembershipJournal,
  turn: PersonaTransaction,
  members: readonly GroupMember[],
) => Promise<RemovalPlan>;

/**
 * An outcome that is not active passes through as it is, and the step is dropped with it.
 */
const withStep = (outcome: DriverOutcome<RemovalView>, step: StepReport | null = null): DriverOutcome<RemovalStep> =>
  outcome.state === 'active' ? { state: 'active', value: { membership: outcome.value, step } } : outcome;
