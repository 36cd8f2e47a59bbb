import type { AdminRoles, GroupMember, Phase } from '../engine/types.ts';
import { peopleIn } from './former-members.ts';
import { missedGuestsIn } from './missed-guests.ts';
import type { RoomCalls } from './room-calls.ts';
import { mustHold } from './room-error.ts';
import { findMlsRoom, listMlsRooms, readMlsRoom } from './room-list.ts';
import { installationOf, type MlsRoomRecord, messagesOf, type RoomMessage } from './room-record.ts';
import { readWitnessed } from './session-table.ts';
import type { DrivenRooms, DriverOutcome, RoomCustody } from './types.ts';

/** What a person sees of a group. */
export type RoomView = {
  readonly name: string;
  readonly session: string;
  readonly generation: bigint;
  readonly phase: Phase;
  readonly updateRequired: boolean;
  readonly members: readonly GroupMember[];
  /** The leaves of members whom this device has added, and could not tell before their invitation ran out. */
  readonly missedGuests: readonly string[];
  /** Null while this device is not in the group. */
  readonly adminRoles: AdminRoles | null;
  /** Whether another device is an admin. Without one, no member could let this device in again. */
  readonly hasOtherAdmin: boolean;
  readonly join: MlsRoomRecord['join'] | null;
  /** Whether the invitation has run out by which this device has joined, or wants to. */
  readonly isInvitationOver: boolean;
  readonly history: readonly AuthoredMessage[];
  readonly possibleSplit: SplitView | null;
  /** How many records have still to go out. */
  readonly waiting: number;
};

/** Some members may have followed a change that this device has not, and would then never hear it again. */
type SplitView = {
  /** The person who has made that change. Null when this device no longer knows them. */
  readonly by: string | null;
  /** The members whom this device has not heard since. */
  readonly unheard: readonly string[];
};

/** The author is null when this device does not know who held the leaf. */
export type AuthoredMessage = RoomMessage & { readonly author: string | null };

export interface RoomReading extends Pick<DrivenRooms, 'driverState' | 'confirmTransport'> {
  /** Reads a group, also for a device that may no longer sign. */
  read(custody: RoomCustody, session: string): Promise<DriverOutcome<RoomView>>;
  groupId(custody: RoomCustody, session: string): Promise<DriverOutcome<string>>;
  /**
   * The session of the group that this device has joined by that operation: for an invitation, the digest of its context. Null when there
   * is none.
   */
  findJoin(custody: RoomCustody, operation: string): Promise<DriverOutcome<string | null>>;
}

export const createRoomReading = (rooms: RoomCalls): RoomReading => ({
  read: (custody, id) =>
    rooms.call(custody, (call) =>
      rooms.look(call, id, async ({ session, record }, view) => {
        const { generation, phase, members, hasOtherAdmin, possibleSplit, outbox } = session;
        const authors = await peopleIn(view, session);
        const now = rooms.now();
        return {
          name: record.name,
          session: id,
          generation,
          phase,
          updateRequired: session.updateRequired(now),
          members,
          missedGuests: await missedGuestsIn(view, record, now),
          adminRoles: phase.type === 'Active' ? session.getCurrentAdminRolesV1() : null,
          hasOtherAdmin,
          join: record.join ?? null,
          isInvitationOver: record.join !== undefined && record.join.expiresAt <= now,
          history: messagesOf(record).map((message) => ({ ...message, author: authors.get(message.leaf) ?? null })),
          possibleSplit: possibleSplit && {
            by: authors.get(possibleSplit.by) ?? null,
            unheard: [...new Set(possibleSplit.unheard.flatMap((leafId) => authors.get(leafId) ?? []))],
          },
          waiting: outbox.length,
        };
      }),
    ),

  groupId: (custody, id) => rooms.call(custody, (call) => rooms.look(call, id, ({ session }) => session.groupId)),

  findJoin: (custody, operation) =>
    rooms.call(custody, (call) =>
      readWitnessed(rooms.coordinator, call, async (view) => {
        const found = await findMlsRoom(view, ({ join }) => join?.operation === operation);
        if (!found) return null;
        const { device, credentialId, rendezvousKey } = found.binding;
        mustHold(rendezvousKey === custody.rendezvousKey, 'stale-device');
        await rooms.mustBeRoomDevice(call, view, { device, credentialId });
        return found.session;
      }),
    ),

  driverState: (custody, id) =>
    rooms.call(custody, (call) =>
      rooms.look(call, id, ({ session, record: { binding, packages = [] } }) => {
        const { generation, phase, epoch, outbox, watchList: watch } = session;
        const members = session.members.map(({ leafId }) => leafId);
        return { generation, phase, epoch, binding, members, packages, outbox, watch };
      }),
    ),

  confirmTransport: (custody, id, { generation, homeBox, installation }) =>
    rooms.call(custody, async (call) => {
      const found = await readWitnessed(rooms.coordinator, call, async (view) => {
        if (!(await listMlsRooms(view)).includes(id)) return 'unknown';
        const record = await readMlsRoom(view, id);
        const { device, credentialId, rendezvousKey } = record.binding;
        if (BigInt(record.generation) !== generation) return 'stale';
        mustHold(record.binding.homeBox === homeBox && rendezvousKey === custody.rendezvousKey, 'wrong-box');
        mustHold(installation === undefined || installationOf(record) === installation, 'wrong-installation');
        await rooms.mustBeRoomDevice(call, view, { device, credentialId });
        return 'active';
      });
      if (found.state !== 'active') return found;
      if (found.value === 'active') return { state: 'active', value: undefined };
      return found.value === 'unknown' ? { state: 'unknown' } : { state: 'pending', reason: 'stale', refused: false };
    }),
});
