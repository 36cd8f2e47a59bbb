import { isHexKey, isMessageId, isRecord } from '../../../../lib/check.ts';
import { toHex } from '../../../../lib/crypto/bytes.ts';
import { hkdfSha256 } from '../../../../lib/crypto/hash.ts';
import type { Seconds } from '../../../../lib/flow/clock.ts';
import { type NostrEvent, tagValue } from '../../../../lib/nostr/event.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import { capExpirationTag } from '../../../../lib/room/events/expiration.ts';
import { LABELS } from '../../../../lib/room/labels.ts';
import { keepNewest, type LateMessage } from '../../records/late-messages.ts';
import type { SavedRoom } from '../../records/saved-room.ts';

/** How far a person has read: the newest message that they saw. */
export type ReadMark = {
  /** When the message was sent, in whole seconds. */
  readonly at: Seconds;
  /** The message's id, to tell it from others of that second. */
  readonly id?: string | undefined;
};

/**
 * How far the person has read, by channel. The empty name stands for the room as a whole. Late messages have names of their own.
 */
export type ReadPositions = ReadonlyMap<string, ReadMark>;

export const READ_POSITION_KIND = 30078;
export const READ_POSITION_LABEL = 'quendle.read.v1';

const PLACE = /^quendle\.read\.v1\.[0-9a-f-]{36}$/;
const MAX_CHANNEL_NAME_LENGTH = 64;
/** Relays drop the record at the end of one of these spans, so that its date does not tell which room it is of. */
const EXPIRY_STEP = 28 * 86_400;
const LATE = 'late:';
const READ = 'read';

/** The positions that the person's other devices have to know. */
export const positionsOf = ({ readAt, late = [] }: Pick<SavedRoom, 'readAt' | 'late'>): ReadPositions =>
  new Map([
    ['', { at: readAt, id: undefined }],
    ...late.map(({ id, at, isRead }) => [LATE + id, { at, id: isRead ? READ : undefined }] as const),
  ]);

/** The late messages among them, for the device that has this record of the room. */
export const lateIn = (
  positions: ReadPositions,
  { readHereFrom = 0, readHereAt = 0 }: Pick<SavedRoom, 'readHereFrom' | 'readHereAt'>,
): readonly LateMessage[] =>
  [...positions]
    .filter(([channel]) => channel.startsWith(LATE))
    .map(([channel, { at, id }]) => ({
      id: channel.slice(LATE.length),
      at,
      isRead: id === READ,
      isAsked: at > readHereFrom && at <= readHereAt,
    }));

/**
 * The value of a new `d` tag. The room inside is sealed, and no member can tell where another one keeps their record of it. The
 * account's own devices find it by its author and label.
 */
export const newReadPlace = (): string => `${READ_POSITION_LABEL}.${crypto.randomUUID()}`;

/** Null for a record of the old form, which older programs still write. */
export function readPlace(event: NostrEvent): string | null {
  const place = tagValue(event, 'd') ?? '';
  return PLACE.test(place) ? place : null;
}

/** The `d` tag of the old form. All who ever had the room's first key can work it out, for every account. */
export const oldReadPositionId = (roomKey: Uint8Array): string => toHex(hkdfSha256(roomKey, LABELS.readPositionId));

export const readPositionTags = (place: string, endsAt: Seconds | undefined): readonly (readonly string[])[] =>
  capExpirationTag(
    [
      ['d', place],
      ['l', READ_POSITION_LABEL],
    ],
    endsAt && Math.ceil(endsAt / EXPIRY_STEP) * EXPIRY_STEP,
  );

export function readPositionText(roomId: string, positions: ReadPositions): string {
  const sorted = [...positions].sort(([a], [b]) => (a < b ? -1 : 1));
  const read = Object.fromEntries(sorted.map(([channel, { at, id }]) => [channel, { at, id }]));
  return JSON.stringify({ v: 1, room: roomId, read });
}

export const isReadPosition = (event: NostrEvent, pubkey: string): boolean =>
  event.kind === READ_POSITION_KIND && event.pubkey === pubkey && tagValue(event, 'l') === READ_POSITION_LABEL;

/** Reads what the person's signer has opened. Null for anything but a read position. */
export function decodeReadPositions(
  text: string,
): { readonly roomId: string; readonly positions: ReadPositions } | null {
  const body = parseJson(text);
  if (!isRecord(body) || body.v !== 1 || !isHexKey(body.room) || !isRecord(body.read)) return null;
  const positions = Object.entries(body.read).flatMap(([channel, value]) => {
    const mark = channel.length <= MAX_CHANNEL_NAME_LENGTH ? readMark(value) : null;
    return mark ? [[channel, mark] as const] : [];
  });
  return { roomId: body.room, positions: new Map(positions) };
}

function readMark(value: unknown): ReadMark | null {
  if (!isRecord(value) || !Number.isSafeInteger(value.at) || Number(value.at) < 0) return null;
  if (value.id !== undefined && !isMessageId(value.id)) return null;
  return { at: Number(value.at), id: value.id };
}

const isAhead = (a: ReadMark, b: ReadMark | undefined): boolean =>
  !b || a.at > b.at || (a.at === b.at && (a.id ?? '') > (b.id ?? ''));

/**
 * Merges two sets of positions. `ahead` tells whether some mark of the second is ahead of the first. Late messages that are too
 * old are left out.
 */
export function mergePositions(
  positions: ReadPositions,
  others: ReadPositions,
): { readonly merged: ReadPositions; readonly ahead: boolean } {
  const newer = [...others].filter(([channel, mark]) => isAhead(mark, positions.get(channel)));
  const merged = withoutOld(new Map([...positions, ...newer]));
  return { merged, ahead: newer.some(([channel]) => merged.has(channel)) };
}

function withoutOld(positions: ReadPositions): ReadPositions {
  const all = [...positions].map(([channel, mark]) => ({ channel, mark, at: mark.at }));
  const late = all.filter(({ channel }) => channel.startsWith(LATE));
  const kept = [...all.filter((each) => !late.includes(each)), ...keepNewest(late, positions.get('')?.at ?? 0)];
  return new Map(kept.map(({ channel, mark }) => [channel, mark]));
}
