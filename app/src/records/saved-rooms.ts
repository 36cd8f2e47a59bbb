import { isFiniteNumber, isHexKey, isMessageId, isPositiveInteger } from '../../../lib/check.ts';
import { invitationOf, parseLink, readLink } from '../../../lib/home-node/any-link.ts';
import { sanitiseDisplayName } from '../../../lib/room/names.ts';
import { endForgetting } from './forgotten-rooms.ts';
import { dropKeptAdmission, forgetRoomInvitations, keepSecretOfEnded } from './kept-admissions.ts';
import { nameByPeople } from './kept-appearance.ts';
import { NOT_ENTERED, readingOfNext } from './last-in-room.ts';
import { joinLate, keepNewest, type LateMessage } from './late-messages.ts';
import { makersWith } from './room-maker.ts';
import { forgetRoomRecords } from './room-records.ts';
import { retireRotatedRoom } from './rotated-rooms.ts';
import { loadSavedRoom, MAX_READ_IDS, type ReadingPlace, type SavedRoom, writeSavedRoom } from './saved-room.ts';
import type { PersonStore } from './stores.ts';

/** Changes to the rooms that this device remembers. Each leaves the rest of a record as it is. */

export type OpenedRoom = {
  readonly roomId: string;
  readonly link: string;
  readonly openedAt: number;
  readonly name?: string | null;
  /** The person's own name for a private chat. An empty one removes the old. */
  readonly chatLabel?: string;
  readonly endsAt?: number | null;
  readonly destruct?: boolean;
  readonly startsAt?: number;
  readonly invited?: true;
  /** As whom the person makes the room now. */
  readonly madeBy?: readonly [string];
};

/** Puts a room in the list, or opens it there again. Throws on a link that cannot be opened again. */
export function rememberRoom(store: PersonStore, opened: OpenedRoom): SavedRoom {
  const { roomId, link, openedAt, chatLabel } = opened;
  if (!isHexKey(roomId)) throw new Error('a room id is 64 lowercase hex characters');
  const { name: nameInLink, pairingCode, node } = parseLink(link);
  if (pairingCode) throw new Error('a pairing link is single-use and is never kept');
  if (node && node.room !== roomId) throw new Error('The hosted room link names another room');

  const listed = loadSavedRoom(store, roomId);
  // what another person has put in the list counts for its own link alone
  const old = listed?.invited && listed.link !== link ? null : listed;
  const hadNoKeeper = old?.hadNoKeeper || (old && readLink(old.link)?.authority === null) || undefined;
  const endsAt = isPositiveInteger(opened.endsAt) && !hadNoKeeper ? opened.endsAt : old?.endsAt;
  // a link keeps the name that the room had when it was made
  const nameBefore = (old?.link === link ? old.name : undefined) ?? nameInLink ?? old?.name;
  const startsAt = isFiniteNumber(opened.startsAt) ? opened.startsAt : endsAt && openedAt;
  const room: SavedRoom = {
    ...old,
    roomId,
    link,
    openedAt,
    readAt: old?.readAt ?? 0,
    readIds: old?.readIds ?? [],
    readApart: old ? old.readApart : true,
    name: nameByPeople(store, roomId) ?? sanitiseDisplayName(opened.name) ?? nameBefore,
    chatLabel: chatLabel === undefined ? old?.chatLabel : (sanitiseDisplayName(chatLabel) ?? undefined),
    keep: old?.keep ?? (opensAlways(link) || undefined),
    // a new link may open a room again that had ended for this device
    endedAt: old?.link === link ? old.endedAt : undefined,
    endsAt,
    destruct: (opened.destruct && !hadNoKeeper) || old?.destruct || undefined,
    hadNoKeeper,
    startsAt: old?.startsAt ?? startsAt,
    invited: opened.invited,
    madeBy: opened.madeBy ?? old?.madeBy,
  };
  writeSavedRoom(store, room);
  endForgetting(store, roomId);
  return room;
}

/**
 * Notes how far the person has read. `ids` are the messages read of those sent at exactly `readAt`. False when nothing could be
 * noted.
 */
export function markRoomRead(store: PersonStore, roomId: string, readAt: number, ids?: readonly string[]): boolean {
  const room = loadSavedRoom(store, roomId);
  if (!room || !isFiniteNumber(readAt)) return false;
  if (readAt < room.readAt) return true;
  if (ids && (ids.length > MAX_READ_IDS || !ids.every(isMessageId))) return false;
  if (readAt === room.readAt && !ids) return true;
  const known = readAt === room.readAt ? room.readIds : [];
  const all = [...new Set([...known, ...(ids ?? [])])];
  writeSavedRoom(store, { ...room, readAt, readIds: all.length <= MAX_READ_IDS ? all : [] });
  return true;
}

/** Notes that the messages sent between these seconds were read on this very device, and are kept here. */
export function markReadHere(store: PersonStore, roomId: string, from: number, readHereAt: number): void {
  const room = loadSavedRoom(store, roomId);
  const before = room?.readHereAt ?? 0;
  if (!room || readHereAt <= before) return;
  // another device had read further, so what lies between was read there
  const readHereFrom = from > before ? from : room.readHereFrom;
  writeSavedRoom(store, { ...room, readHereFrom, readHereAt });
}

/** Notes messages that came late. False when none of it is new. */
export function noteLateMessages(store: PersonStore, roomId: string, more: readonly LateMessage[]): boolean {
  const room = loadSavedRoom(store, roomId);
  if (!room) return false;
  const late = keepNewest(joinLate(room.late, more), room.readAt);
  if (JSON.stringify(late) === JSON.stringify(room.late ?? [])) return false;
  writeSavedRoom(store, { ...room, late });
  return true;
}

/** The room, as far as the person has read it by either record. */
export function joinReading(room: SavedRoom, other: SavedRoom | null | undefined): SavedRoom {
  if (!other) return room;
  const { readAt, readIds } = other.readAt > room.readAt ? other : room;
  const late = keepNewest(joinLate(room.late, other.late), readAt);
  return { ...room, readAt, readIds, late: late.length > 0 ? late : undefined };
}

/** Notes that the person is in the room. `account` is the participant as whom this device is there now. */
export function markRoomJoined(store: PersonStore, roomId: string, at: number, account: string): boolean {
  const room = loadSavedRoom(store, roomId);
  if (!room || !isFiniteNumber(at) || !isHexKey(account)) return false;
  const readingPlace = room.joinedAs === account ? room.readingPlace : undefined;
  const reading = readingOfNext(store, room, account);
  const entered = { joinedAt: at, connectedAt: at, joinedAs: account, left: undefined, readingPlace };
  writeSavedRoom(store, { ...room, ...entered, ...reading, madeBy: makersWith(store, room, account) });
  return true;
}

export const isJoinedAs = (room: SavedRoom, account: string): boolean =>
  room.joinedAt !== undefined && room.joinedAs === account;

export function leaveSavedRoom(store: PersonStore, roomId: string): void {
  clearRoomJoin(store, roomId);
  const room = loadSavedRoom(store, roomId);
  if (room) writeSavedRoom(store, { ...room, left: true });
}

/** Notes that the person is in the room no more: it is not opened again by itself. */
export function clearRoomJoin(store: PersonStore, roomId: string): boolean {
  const room = loadSavedRoom(store, roomId);
  if (!room || (room.joinedAt === undefined && room.joinedAs === undefined)) return false;
  writeSavedRoom(store, { ...room, ...NOT_ENTERED });
  return true;
}

/** Keeps the place where the person left the log. Without one, it opens at its newest message. */
export function setReadingPlace(store: PersonStore, roomId: string, account: string, place?: ReadingPlace): void {
  const room = loadSavedRoom(store, roomId);
  if (!room?.keep || room.endedAt !== undefined || !isJoinedAs(room, account)) return;
  if (room.readingPlace?.id === place?.id && room.readingPlace?.offset === place?.offset) return;
  writeSavedRoom(store, { ...room, readingPlace: place });
}

/** Notes that all of the room is to be deleted once it is over. */
export function markRoomSelfDestruct(store: PersonStore, roomId: string): void {
  const room = loadSavedRoom(store, roomId);
  if (room) writeSavedRoom(store, { ...room, destruct: true });
}

export function endSavedRoom(store: PersonStore, roomId: string, at: number): void {
  const room = loadSavedRoom(store, roomId);
  if (!room || !isFiniteNumber(at)) return;
  const invitation = invitationOf(room.link);
  // without the room's secret, the person could neither read what was said there, nor delete what the room left elsewhere
  if (invitation && room.keep !== false) keepSecretOfEnded(store, invitation, at);
  writeSavedRoom(store, { ...room, keep: undefined, endedAt: Math.min(at, room.endedAt ?? at) });
}

export function setRoomKept(store: PersonStore, roomId: string, keep: boolean): void {
  const room = loadSavedRoom(store, roomId);
  if (!room) return;
  if (keep) {
    writeSavedRoom(store, { ...room, keep });
    return;
  }
  dropAdmissionOf(store, room.link);
  // links that always open are kept by themselves, so that only their refusal has to be written down
  const refusal = opensAlways(room.link) ? false : undefined;
  writeSavedRoom(store, { ...room, keep: refusal, readingPlace: undefined });
}

/**
 * Removes the room from these records. Only its owner stays known, where they let people in: no other one may take it over with
 * another link.
 */
export function forgetSavedRoom(store: PersonStore, roomId: string): void {
  const room = loadSavedRoom(store, roomId);
  if (room) dropAdmissionOf(store, room.link);
  forgetRoomInvitations(store, roomId);
  retireRotatedRoom(store, roomId);
  forgetRoomRecords(store, roomId);
}

type Titled = { readonly name?: string | null | undefined; readonly chatLabel?: string | undefined };

/** The room's title. A private chat may have a name of the person's own. */
export const roomTitle = ({ name, chatLabel }: Titled): string => chatLabel ?? name ?? 'Untitled room';

/** Whether the link opens its room again and again, as group links and those to home nodes do. */
function opensAlways(link: string): boolean {
  const { invitation, node } = readLink(link) ?? {};
  return invitation?.persistent === true || !!node;
}

function dropAdmissionOf(store: PersonStore, link: string): void {
  const invitation = invitationOf(link);
  if (invitation) dropKeptAdmission(store, invitation);
}
