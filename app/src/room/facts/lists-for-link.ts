import type { GroupInvitationParts } from '../../../../lib/room/invitations/group-invitation.ts';
import { readRoomStorageNodes } from '../../files/group-storage/storage-node-list.ts';
import type { PersonStore } from '../../records/stores.ts';
import { keptRelayList } from './room-relays.ts';

const MOST_RELAYS = 8;

/** Whoever publishes a room's link tells in it the newest that they know. `own` are the relays on which the room was made. */
export function listsForLink(
  store: PersonStore,
  roomId: string,
  own: readonly string[],
): Pick<GroupInvitationParts, 'relays' | 'storage'> {
  const added = keptRelayList(store, roomId)?.relays ?? [];
  return {
    relays: [...new Set([...added, ...own])].slice(0, MOST_RELAYS),
    storage: readRoomStorageNodes(store, roomId)?.nodes ?? null,
  };
}
