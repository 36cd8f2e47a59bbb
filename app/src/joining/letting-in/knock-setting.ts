import type { RoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import type { RoomAccess } from '../../open/room-context.ts';
import { readRecord, writeRecord } from '../../records/records.ts';
import type { PersonStore } from '../../records/stores.ts';

const KNOCK = 'quendle.knock.v1.';

/** Whether guests who come with this invitation wait until the person has let them in. */
export const asksBeforeLettingIn = (
  store: PersonStore,
  roomId: string,
  { persistent }: Pick<RoomInvitation, 'persistent'>,
): boolean => readRecord(store, KNOCK + roomId, (value) => (typeof value === 'boolean' ? value : null)) ?? !persistent;

/** Whether a member lets each guest in who comes with the room's link. */
export const letsInByHand = (
  store: PersonStore,
  { roomId, invitation, node }: Pick<RoomAccess, 'roomId' | 'invitation' | 'node'>,
): boolean =>
  node !== undefined ||
  (invitation !== null &&
    !invitation.persistent &&
    (invitation.ownerApprovedRoom !== undefined || asksBeforeLettingIn(store, roomId, invitation)));

export const setAsks = (store: PersonStore, roomId: string, asks: boolean): void =>
  writeRecord(store, KNOCK + roomId, asks);
