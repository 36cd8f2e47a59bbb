import { isFiniteNumber, isHexKey, isPositiveInteger, isRecord } from '../../../../lib/check.ts';
import { fromHex } from '../../../../lib/crypto/bytes.ts';
import type { Seconds } from '../../../../lib/flow/clock.ts';
import { readLink } from '../../../../lib/home-node/any-link.ts';
import { type NostrEvent, tagValue } from '../../../../lib/nostr/event.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import { sanitiseDisplayName } from '../../../../lib/room/names.ts';
import { deriveRoom } from '../../../../lib/room/room-keys.ts';
import { type RoomOwnerRecord, readRoomOwner } from '../../records/room-owner.ts';
import type { SavedRoom } from '../../records/saved-room.ts';

/** A room as it follows its person from device to device: sealed to their own key, on the relays of their account. */
export type BookmarkValue = {
  readonly roomId: string;
  /** When the bookmark was changed, in milliseconds. The event says the same in whole seconds. */
  readonly at: number;
  /** The room. Null once the person has forgotten it: then it goes from all their devices. */
  readonly room: BookmarkedRoom | null;
  /** The room's secret, for a link that does not carry it. */
  readonly secret: string | null;
  /** The account's keeper record, when it keeps the room. */
  readonly owner: RoomOwnerRecord | null;
};

export type BookmarkedRoom = Pick<
  SavedRoom,
  'link' | 'openedAt' | 'name' | 'chatLabel' | 'endsAt' | 'destruct' | 'startsAt'
>;

export const BOOKMARK_KIND = 30078;
export const BOOKMARK_LABEL = 'quendle.rooms.v1';
export const MAX_BOOKMARK_LENGTH = 60_000;

/**
 * How far ahead a bookmark may be dated, since clocks differ. One that lies further ahead would win over every change of the next
 * time.
 */
const MAX_AHEAD_SECONDS = 60;
const PLACE = /^quendle\.rooms\.v1\.[0-9a-f-]{36}$/;

/** The value of a new `d` tag. A room keeps it for good, and it says nothing about the room. */
export const newBookmarkPlace = (): string => `${BOOKMARK_LABEL}.${crypto.randomUUID()}`;

export const bookmarkTags = (place: string): readonly (readonly string[])[] => [
  ['d', place],
  ['l', BOOKMARK_LABEL],
];

/** The place of an event that may hold a bookmark of the person, or null. */
export function bookmarkPlace(event: NostrEvent, pubkey: string): string | null {
  if (event.kind !== BOOKMARK_KIND || event.pubkey !== pubkey || tagValue(event, 'l') !== BOOKMARK_LABEL) return null;
  const place = tagValue(event, 'd') ?? '';
  return PLACE.test(place) && event.content.length <= MAX_BOOKMARK_LENGTH ? place : null;
}

export const secondOf = ({ at }: Pick<BookmarkValue, 'at'>): number => Math.floor(at / 1000);

/**
 * Whether the bookmark is dated too far ahead, so that relays and the person's other devices refuse it. `now` is in whole
 * seconds.
 */
export const liesAhead = (value: Pick<BookmarkValue, 'at'>, now: Seconds): boolean =>
  secondOf(value) > now + MAX_AHEAD_SECONDS;

/** Gives the bookmark as JSON has it, for `readBookmark`. */
export function writeBookmark({ roomId, at, room, secret, owner }: BookmarkValue): object {
  if (!room) return { roomId, at };
  return {
    roomId,
    at,
    // how far the room was read travels on its own
    room: { roomId, ...room, readAt: 0 },
    admission: secret === null ? undefined : { secret },
    owner: owner ?? undefined,
  };
}

/** Reads an opened bookmark. `createdAt` is the time of the event, `now` the time here, both in whole seconds. */
export function readBookmarkText(text: string, createdAt: Seconds, now: Seconds): BookmarkValue | null {
  const value = readBookmark(parseJson(text));
  return value && secondOf(value) === createdAt && !liesAhead(value, now) ? value : null;
}

export function readBookmark(value: unknown): BookmarkValue | null {
  if (!isRecord(value) || !isHexKey(value.roomId) || !isPositiveInteger(value.at)) return null;
  const { roomId, at } = value;
  if (value.room === undefined) return { roomId, at, room: null, secret: null, owner: null };
  const room = readRoom(value.room, roomId);
  return room && { roomId, at, room, secret: readSecret(value.admission, roomId), owner: readRoomOwner(value.owner) };
}

/** The part of a saved room that other devices have to know: not what was read or joined here. */
export function bookmarkedRoom(room: SavedRoom): BookmarkedRoom {
  const { link, openedAt, name, chatLabel, endsAt, destruct, startsAt } = room;
  return { link, openedAt, name, chatLabel, endsAt, destruct, startsAt };
}

function readRoom(value: unknown, roomId: string): BookmarkedRoom | null {
  if (!isRecord(value) || value.roomId !== roomId || !isFiniteNumber(value.openedAt)) return null;
  if (typeof value.link !== 'string') return null;
  const link = readLink(value.link);
  if (link?.pairingCode !== null || (link.node && link.node.room !== roomId)) return null;
  return {
    link: value.link,
    openedAt: value.openedAt,
    name: sanitiseDisplayName(value.name) ?? undefined,
    chatLabel: sanitiseDisplayName(value.chatLabel) ?? undefined,
    endsAt: isPositiveInteger(value.endsAt) ? value.endsAt : undefined,
    destruct: value.destruct === true || undefined,
    startsAt: isFiniteNumber(value.startsAt) ? value.startsAt : undefined,
  };
}

function readSecret(admission: unknown, roomId: string): string | null {
  if (!isRecord(admission) || !isHexKey(admission.secret)) return null;
  return deriveRoom(fromHex(admission.secret)).roomId === roomId ? admission.secret : null;
}
