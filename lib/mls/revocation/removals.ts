import { isHexKey } from '../../check.ts';
import type { PersonaCoordinator, PersonaTransaction } from '../custody/types.ts';
import type { GroupMember } from '../engine/types.ts';
import type { MlsRoomDriver } from '../rooms/driver.ts';
import { MlsRoomError, mustHold } from '../rooms/room-error.ts';
import type { DriverOutcome, RoomCustody, StepReport } from '../rooms/types.ts';
import {
  type MembershipJournal,
  MOST_REMOVAL_ATTEMPTS,
  MOST_REMOVALS,
  type RemovalEntry,
  readMembershipJournal,
  writeMembershipJournal,
} from './membership-journal.ts';
import { decodeRemoval, encodeRemoval, isSettled, leavesToRemove, type Removal, type RemovedGrant } from './removal.ts';

/** What a person wants, and whom they have seen when they said so. */
export type RemovalPlan = {
  /** The caller's, 64 hex digits: the same plan under the same one counts once. */
  readonly operation: string;
  readonly members: readonly GroupMember[];
  /** Whether a stranger may have the device. */
  readonly compromised: boolean;
  /** The leaves to use home servers that end as well. */
  readonly grants: readonly { readonly node: string; readonly grant: string }[];
};

type RemovalView = Omit<RemovalEntry, 'journal' | 'request'> & Removal;

type RemovalStep = { readonly membership: RemovalView; readonly step: StepReport | null };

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
  membership(custody: RoomCustody, session: string): Promise<DriverOutcome<readonly RemovalView[]>>;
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
  async function inJournal<T>(
    { vault, current }: RoomCustody,
    work: (journal: MembershipJournal, turn: PersonaTransaction) => Promise<T>,
  ): Promise<DriverOutcome<T>> {
    try {
      const result = await coordinator.transact(
        vault.persona,
        async (turn) => work(await readMembershipJournal(turn), turn),
        () => current() && vault.current(),
      );
      return result.state === 'active' ? { state: 'active', value: result.value } : result;
    } catch (error) {
      if (error instanceof MlsRoomError) return { state: 'refused', reason: error.reason };
      throw error;
    }
  }

  const edit = (
    custody: RoomCustody,
    session: string,
    operation: string,
    change: (removal: Removal) => Removal,
    about: Partial<Pick<RemovalEntry, 'attempts' | 'failure'>> = { failure: null },
  ) =>
    inJournal(custody, async (journal, turn) => {
      const entry = findIn(journal, session, operation);
      const next = { ...entry, ...about, journal: encodeRemoval(change(decodeRemoval(entry))) };
      const removals = journal.removals.map((each) => (each === entry ? next : each));
      await writeMembershipJournal(turn, { ...journal, removals });
      return viewOf(next);
    });

  async function record(custody: RoomCustody, session: string, wanted: Wanted, plan: RemovalPlan) {
    const room = await rooms.read(custody, session);
    if (room.state !== 'active') return room;
    const leaves = leavesToRemove(wanted, room.value.members);
    return inJournal(custody, async (journal, turn) => {
      const entry = entryOf(session, wanted, plan, now());
      const before = journal.removals.find(({ operation }) => operation === plan.operation);
      if (before) {
        mustHold(termsOf(before) === termsOf(entry), 'replay');
        return viewOf(before);
      }
      const isAsSeen = JSON.stringify(leaves) === JSON.stringify(leavesToRemove(wanted, plan.members));
      mustHold(leaves.length > 0 && isAsSeen, 'replay');
      await writeMembershipJournal(turn, { ...journal, removals: [...withRoom(journal.removals), entry] });
      return viewOf(entry);
    });
  }

  return {
    removeDevice: (custody, session, target, plan) => record(custody, session, { kind: 'device', target }, plan),
    removePerson: (custody, session, target, plan) => record(custody, session, { kind: 'person', target }, plan),

    membership: (custody, session) =>
      inJournal(custody, async ({ removals }) => removals.filter((each) => each.session === session).map(viewOf)),

    async driveRemoval(custody, session, operation) {
      const room = await rooms.read(custody, session);
      if (room.state !== 'active') return room;
      // to a device outside the group, all members seem to be gone
      if (room.value.phase.type !== 'Active') return { state: 'refused', reason: 'not-joined' };
      const found = await inJournal(custody, async (journal) => viewOf(findIn(journal, session, operation)));
      if (found.state !== 'active') return found;
      const { mls, attempts } = found.value;
      const [next] = leavesToRemove(found.value, room.value.members);

      const note = (state: Removal['mls'], about?: Partial<Pick<RemovalEntry, 'attempts' | 'failure'>>) =>
        edit(custody, session, operation, (removal) => ({ ...removal, mls: state }), about);
      // a member who was let in again since stays
      if (mls === 'Committed') return withStep(found);
      if (!next) return withStep(await note('Committed'));
      if (mls === 'Failed') return withStep(found);
      if (attempts >= MOST_REMOVAL_ATTEMPTS) return withStep(await note('Failed', { failure: 'AttemptLimit' }));

      const removed = await rooms.removeAdminInvitationMember(custody, session, next.leafId);
      if (removed.state === 'active') {
        return withStep(await note('Pending', { attempts: attempts + 1 }), removed.value);
      }
      const code = removed.state === 'refused' ? /^engine:(\w+)$/.exec(removed.reason)?.[1] : null;
      // another change of this device is not decided yet
      if (code === 'CommitPending') return withStep(found);
      return code ? withStep(await note('Failed', { attempts: attempts + 1, failure: code })) : removed;
    },

    retryRemoval: (custody, session, operation) =>
      edit(custody, session, operation, (removal) => ({
        ...removal,
        mls: removal.mls === 'Failed' ? 'Pending' : removal.mls,
      })),

    setRemovalCredential: (custody, session, operation, credential) =>
      edit(custody, session, operation, (removal) => ({ ...removal, credential })),

    setRemovalGrants: (custody, session, operation, states) =>
      edit(custody, session, operation, (removal) => {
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

type Wanted = Pick<RemovalEntry, 'kind' | 'target'>;

function entryOf(
  session: string,
  { kind, target }: Wanted,
  { operation, compromised, grants }: RemovalPlan,
  createdAt: number,
): RemovalEntry {
  const ended = grants.map(({ node, grant }) => ({ node, grant, state: 'Pending' }) as const);
  mustHold([operation, target, ...grants.flatMap(({ node, grant }) => [node, grant])].every(isHexKey), 'malformed');
  const journal = encodeRemoval({ mls: 'Pending', credential: 'Unchanged', grants: ended });
  return { operation, session, kind, target, compromised, createdAt, attempts: 0, failure: null, journal };
}

/** What may not differ between two plans of one operation. */
const termsOf = (entry: RemovalEntry): string => {
  const { session, kind, target, compromised } = entry;
  const grants = decodeRemoval(entry).grants.map(({ node, grant }) => [node, grant]);
  return JSON.stringify([session, kind, target, compromised, grants]);
};

/** The oldest of which all has ended gives way. */
function withRoom(removals: readonly RemovalEntry[]): readonly RemovalEntry[] {
  if (removals.length < MOST_REMOVALS) return removals;
  const over = removals.find((entry) => isSettled(decodeRemoval(entry)));
  mustHold(over !== undefined, 'membership-full');
  return removals.filter((entry) => entry !== over);
}

function findIn({ removals }: MembershipJournal, session: string, operation: string): RemovalEntry {
  const entry = removals.find((each) => each.operation === operation && each.session === session);
  mustHold(entry !== undefined, 'unknown-removal');
  return entry;
}

function viewOf(entry: RemovalEntry): RemovalView {
  const { operation, session, kind, target, compromised, createdAt, attempts, failure } = entry;
  const { mls, credential, grants } = decodeRemoval(entry);
  return {
    operation,
    session,
    kind,
    target,
    compromised,
    createdAt,
    attempts,
    failure,
    mls,
    credential,
    grants,
  };
}

const withStep = (outcome: DriverOutcome<RemovalView>, step: StepReport | null = null): DriverOutcome<RemovalStep> =>
  outcome.state === 'active' ? { state: 'active', value: { membership: outcome.value, step } } : outcome;
