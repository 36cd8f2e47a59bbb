import { RECEIPT_LIFE_SECONDS } from '../../../lib/chat/delivery-receipt.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { type LinkToRoom, parseLink } from '../../../lib/home-node/any-link.ts';
import { cleanRelayUrls } from '../../../lib/nostr/relay-url.ts';
import type { RoomInvitation } from '../../../lib/room/invitations/invitation.ts';
import { deriveEpoch, type EpochKey } from '../../../lib/room/room-keys.ts';
import { uploadsOfPresentKey } from '../files/upload-records.ts';
import { lastDeviceKey } from '../records/device-records.ts';
import { readRoomEpochRecord } from '../records/epoch-records.ts';
import { invitationOwner, keptAdmission } from '../records/kept-admissions.ts';
import { keysOfNodeRoom } from '../records/node-rooms.ts';
import { roomOwnerKey } from '../records/room-owner.ts';
import { rotatedAccesses } from '../records/rotated-rooms.ts';
import { loadSavedRoom, type SavedRoom } from '../records/saved-room.ts';
import type { PersonStore } from '../records/stores.ts';
import type { DeletionMaterial } from './deletion-material.ts';

type Keys = Pick<DeletionMaterial, 'secret' | 'epochs' | 'link'>;

const NO_KEYS: Keys = { secret: null, epochs: [], link: null };

/**
 * What it takes to delete elsewhere what the person has left in a room of their list; null when it is not there. `relaysOf` gives
 * where it meets. What cannot be read is missing: the rest can still be deleted.
 */
export function gatherMaterial(
  store: PersonStore,
  roomId: string,
  now: Seconds,
  relaysOf: (hints: readonly string[]) => readonly string[],
): DeletionMaterial | null {
  const room = loadSavedRoom(store, roomId);
  const deviceSk = orNone(() => lastDeviceKey(store, roomId), null);
  if (!room) return null;
  const present = orNone(() => parseLink(room.link), null);
  const atNode = present?.node ? orNone(() => keysOfNodeRoom(store, roomId, now), null) : null;
  // what was left on the relays where it was before lies there still
  const link = atNode?.movedFrom ? orNone(() => parseLink(atNode.movedFrom ?? ''), null) : present;
  const ends = [room.endsAt, room.endedAt].filter((end) => end !== undefined);
  return {
    roomId,
    visits: deviceSk
      ? [{ deviceSk, uploads: orNone(() => uploadsOfPresentKey(store, roomId, deviceSk), []), isUnwanted: false }]
      : [],
    ...(link ? orNone(() => keysOf(store, room, link, atNode?.secret ?? null, now), NO_KEYS) : NO_KEYS),
    relays: link?.node ? [] : relaysOf(cleanRelayUrls(link?.relays ?? [])),
    node: present?.node?.event ?? null,
    endsAt: ends.length > 0 ? Math.min(...ends) : null,
    destruct: room.destruct === true,
    triedSince: null,
  };
}

function orNone<T>(read: () => T, none: T): T {
  try {
    return read();
  } catch (error) {
    console.warn('What was left in a room may not all be found:', error);
    return none;
  }
}

function keysOf(
  store: PersonStore,
  room: SavedRoom,
  { invitation, secret }: LinkToRoom,
  known: Uint8Array | null,
  now: Seconds,
): Keys {
  const own = secret ?? (invitation ? null : known);
  if (own) return { secret: own, epochs: epochsOf(store, room.roomId, own, now), link: null };
  if (!invitation) return NO_KEYS;
  if (invitation.ownerApprovedRoom !== undefined) {
    const [access] = rotatedAccesses(store, room.roomId);
    if (!access) return { ...NO_KEYS, link: { invitation, inviterSk: null } };
    return {
      secret: access.roomSecret,
      epochs: [deriveEpoch({ epoch: access.epoch, secret: access.epochSecret })],
      link: { invitation, inviterSk: access.ownerSk ?? null },
    };
  }
  const made = invitationOwner(store, invitation);
  const roomSecret = (made ?? keptAdmission(store, invitation, now))?.roomSecret ?? known;
  return {
    secret: roomSecret,
    epochs: roomSecret ? epochsOf(store, room.roomId, roomSecret, now) : [],
    link: { invitation, inviterSk: made?.inviterSk ?? keyByAccount(store, room, invitation) },
  };
}

/** An account that keeps the room signs for its first link on all of its devices. */
const keyByAccount = (store: PersonStore, { roomId, joinedAs }: SavedRoom, { inviter, authority }: RoomInvitation) =>
  joinedAs && authority === undefined ? roomOwnerKey(store, { roomId, authority: inviter }, joinedAs) : null;

function epochsOf(store: PersonStore, roomId: string, secret: Uint8Array, now: Seconds): readonly EpochKey[] {
  const kept = readRoomEpochRecord(store, roomId);
  if (!kept) return [deriveEpoch({ epoch: 0, secret })];
  const past = kept.past.filter(({ leftAt }) => leftAt > now - RECEIPT_LIFE_SECONDS);
  return [kept, ...past].map(deriveEpoch);
}
