import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { type Clock, nowSeconds } from '../../../lib/flow/clock.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import type { ApprovedEpoch, OwnerApprovedAdmission } from '../../../lib/room/invitations/grant.ts';
import type { RoomInvitation } from '../../../lib/room/invitations/invitation.ts';
import { deriveEpoch } from '../../../lib/room/room-keys.ts';
import type { NamedPerson } from '../../../lib/session/people-view.ts';
import type { KeptEpoch } from '../../../lib/session/session-options.ts';
import { forgetMessageKeys, keepMessageKeys } from './message-keys.ts';
import {
  checkRotatedRoomOwner,
  correctRotatedDate,
  hasRotatedRoom,
  keepRotatedRoomAccess,
  peopleWithAccess,
  type RotatedRoomAccess,
  readRotatedRoomAccess,
  retireRotatedAccess,
  rotatedPastEpochs,
} from './rotated-rooms.ts';
import type { PersonStore } from './stores.ts';

export type ApprovedRoomsNeeds = { readonly store: PersonStore; readonly clock: Clock; readonly lock: Lock };

/** One person's place in a room whose owner lets each device in by hand. */
export type OwnerApproval = {
  readonly participant: string;
  /** Where the room's keys stood when this device was last in it. */
  readonly epoch: KeptEpoch;
  /** The people who belonged to the room before it had an owner who lets people in by hand. Only the owner knows them. */
  readonly before: readonly NamedPerson[];
};

export const KEY_REPLACED =
  'This room’s shared key has been replaced. Open the room from Chats or ask the host for the current invitation.';
export const ASK_HOST_AGAIN = 'This room has a new key. Ask the host to approve this device again.';
const MOVED_ON = 'The host’s room key changed while sending this approval.';

/** The keys of rooms that had to leave their first one behind, since others had come to know it. */
export function createApprovedRooms({ store, clock, lock }: ApprovedRoomsNeeds) {
  /** Changes the records of a room while no other window of the program does. */
  const change = <T>(roomId: string, work: () => T) => lock(`quendle.rotated-room.v1.${roomId}`, async () => work());

  /** Reads the access with its date corrected, before it is changed or handed on. */
  function read(roomId: string, participant: string): RotatedRoomAccess | null {
    correctRotatedDate(store, roomId, nowSeconds(clock));
    return readRotatedRoomAccess(store, roomId, participant);
  }

  function keep(roomId: string, participant: string, access: RotatedRoomAccess): void {
    keepRotatedRoomAccess(store, roomId, participant, access, nowSeconds(clock));
  }

  return {
    /**
     * The person's access to the room. Null when the owner has to let them in. Throws on an invitation that is not the owner's.
     */
    accessOf(roomId: string, { inviter }: RoomInvitation, participant: string): RotatedRoomAccess | null {
      checkRotatedRoomOwner(store, roomId, inviter);
      const access = readRotatedRoomAccess(store, roomId, participant);
      return access?.needsApproval ? null : access;
    },
    approvalOf: (participant: string, access: RotatedRoomAccess): OwnerApproval => ({
      participant,
      epoch: {
        epoch: access.epoch,
        secret: access.epochSecret,
        past: rotatedPastEpochs(access, nowSeconds(clock)),
        removed: access.removed ?? [],
        members: access.members ?? [],
      },
      before: access.before ?? [],
    }),
    /** Keeps the access that the owner has given to this device. */
    async admitted(
      roomId: string,
      participant: string,
      { link, secret, epoch }: OwnerApprovedAdmission & { readonly link: string },
    ): Promise<RotatedRoomAccess> {
      await change(roomId, () => {
        const before = read(roomId, participant);
        const left =
          before && before.epoch < epoch.epoch
            ? [{ epoch: before.epoch, secret: before.epochSecret, leftAt: nowSeconds(clock) }]
            : [];
        const past = [...left, ...(before?.past ?? [])];
        // the access loses those that were left a month ago
        const scopes = past.map(({ leftAt, ...each }) => ({ ...deriveEpoch(each), leftAt }));
        keepMessageKeys(store, roomId, scopes, () => true);
        keep(roomId, participant, {
          link,
          roomSecret: secret,
          epoch: epoch.epoch,
          epochSecret: epoch.secret,
          rotatedAt: epoch.rotatedAt,
          past,
        });
      });
      const access = readRotatedRoomAccess(store, roomId, participant);
      if (!access) throw new Error(ASK_HOST_AGAIN);
      return access;
    },
    /** Keeps the key with which the owner replaces the room's first one, which others had come to know. */
    begin: (roomId: string, participant: string, access: RotatedRoomAccess) =>
      change(roomId, () => {
        if (hasRotatedRoom(store, roomId)) throw new Error(KEY_REPLACED);
        keep(roomId, participant, access);
      }),
    /** Notes that the room has moved on to another key, which this device has. */
    moved: (roomId: string, participant: string, { secret: epochSecret, ...kept }: KeptEpoch) =>
      change(roomId, () => {
        const access = read(roomId, participant);
        if (!access || kept.epoch < access.epoch) return;
        // the date of the first change may have been corrected since
        const past = kept.past.map((each) => ({ ...each, leftAt: Math.max(each.leftAt, access.rotatedAt) }));
        keep(roomId, participant, { ...access, ...kept, past, epochSecret });
      }),
    /** Notes that the room has moved on to a key that this device lacks. */
    missed: (roomId: string, participant: string) =>
      change(roomId, () => {
        const access = read(roomId, participant);
        if (access) keep(roomId, participant, { ...access, needsApproval: true });
      }),
    /** The person was removed: with their access go all keys to what was said, unless another person here needs them. */
    removed: (roomId: string, participant: string) =>
      change(roomId, () => {
        if (peopleWithAccess(store, roomId).every((each) => each === participant)) forgetMessageKeys(store, roomId);
        retireRotatedAccess(store, roomId, participant);
      }),
    /** The key that the owner hands to a device. Throws when the room is elsewhere than the record says. */
    async epochToGrant(
      roomId: string,
      participant: string,
      { inviter }: RoomInvitation,
      now: number,
    ): Promise<ApprovedEpoch> {
      const access = await change(roomId, () => read(roomId, participant));
      const isOwner = access?.ownerSk && publicKeyOf(access.ownerSk) === inviter;
      if (!isOwner || access.needsApproval || access.epoch !== now) throw new Error(MOVED_ON);
      return { epoch: access.epoch, secret: access.epochSecret, rotatedAt: access.rotatedAt };
    },
  };
}

export type ApprovedRooms = ReturnType<typeof createApprovedRooms>;
