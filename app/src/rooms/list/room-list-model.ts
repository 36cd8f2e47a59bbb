import type { Seconds } from '../../../../lib/flow/clock.ts';
import type { StillImage } from '../../../../lib/room/wire/roster-profile.ts';
import { earlierDay } from '../../../../lib/ui/dates.ts';
import { isRoomOver, type SavedRoom } from '../../records/saved-room.ts';
import { roomTitle } from '../../records/saved-rooms.ts';
import { endingOf, type RoomEnding } from '../../room/endings/countdown.ts';
import type { ProjectInList } from './project-filter.ts';
import { FOLDING_GROUPS, groupHeading, ROOM_GROUPS, type RoomGroup, roomGroup } from './room-groups.ts';
import type { RoomSummary } from './room-summary.ts';
import type { ListedRoom } from './rooms-asked-for.ts';

export type RoomRow = {
  readonly roomId: string;
  readonly link: string;
  readonly title: string;
  readonly logo: StillImage | null;
  /** The time of the latest message or, without one, of the person's last visit. Or that the room has ended, or that they have left it. */
  readonly note: string | null;
  readonly unread: number;
  /** Says who is there now. */
  readonly here: string | null;
  readonly latest: RoomSummary['latest'];
  readonly ended: boolean;
  /** Whether the person has been in the room. Others stand here because of a project. */
  readonly opened: boolean;
  /** Whether the person has left the room. */
  readonly left: boolean;
  /** Whether the person still waits to be let in. */
  readonly asked: boolean;
  /** The end that the room will have, or null. */
  readonly ending: RoomEnding | null;
  readonly pinned: boolean;
  readonly muted: boolean;
  readonly group: RoomGroup;
  /** When something last happened there. */
  readonly activity: Seconds;
  /** Whether the room is on screen. */
  readonly shown: boolean;
};

export type ListMoment = {
  /** The link of the room on screen, or null. */
  readonly shownLink: string | null;
  readonly now: Date;
  readonly pins: ReadonlySet<string>;
  isMuted(roomId: string): boolean;
  /** Gives the time in words. Null until the list was drawn once. */
  timeOfDay(seconds: number): string | null;
  /** Sums up what is said in the room. Null while only its record is known. */
  summary(room: SavedRoom): RoomSummary | null;
  /** The rows as they stand on screen, while the person may be about to press one of them. Otherwise none. */
  readonly before: readonly RoomRow[];
};

/** The rows of the list, newest first. */
export function roomRows(rooms: readonly ListedRoom[], moment: ListMoment): readonly RoomRow[] {
  const rows = rooms.map((room) => rowOf(room, moment)).sort((a, b) => b.activity - a.activity);
  return moment.before.length === 0 ? rows : inPlaceOf(moment.before, rows);
}

function rowOf(room: ListedRoom, { shownLink, now, pins, isMuted, timeOfDay, summary }: ListMoment): RoomRow {
  const { name, logo, ...current } = summary(room) ?? NOTHING_NEW;
  const ended = isRoomOver(room, now.getTime() / 1000);
  const left = room.left === true;
  const asked = room.asked === true;
  const { unread, here, latest } = ended || left ? NOTHING_NEW : current;
  const activity = Math.max(room.openedAt, latest?.sentAt ?? 0);
  const pinned = pins.has(room.roomId);
  const noted = latest?.sentAt ?? room.openedAt;
  const dayOrTime = () => (noted > 0 ? (earlierDay(noted, now.getTime()) ?? timeOfDay(noted)) : null);
  return {
    roomId: room.roomId,
    link: room.link,
    title: name ?? roomTitle(room),
    logo,
    note: asked ? 'Asked to join' : ended ? 'Ended' : left ? 'Left' : dayOrTime(),
    unread,
    here,
    latest,
    ended,
    opened: room.openedAt > 0,
    left,
    asked,
    pinned,
    activity,
    group: roomGroup({ pinned, ended, unread: unread > 0, activity }, now.getTime() / 1000),
    muted: isMuted(room.roomId),
    ending: ended ? null : endingOf(room),
    shown: room.link === shownLink,
  };
}

const NOTHING_NEW: RoomSummary = { name: null, logo: null, unread: 0, here: null, latest: null };

/**
 * Keeps rows that were there in their places and groups, but for those that the person pins. New ones wait below them, except for
 * a room that the person has just opened.
 */
function inPlaceOf(before: readonly RoomRow[], rows: readonly RoomRow[]): readonly RoomRow[] {
  const places = new Map(before.map((row, index) => [row.roomId, { row, index }]));
  const indexOf = ({ roomId, shown }: RoomRow) => places.get(roomId)?.index ?? (shown ? -1 : before.length);
  return rows
    .map((row): RoomRow => {
      const was = places.get(row.roomId)?.row;
      if (was) return row.pinned === was.pinned ? { ...row, group: was.group } : row;
      return row.shown ? row : { ...row, group: 'other' };
    })
    .sort((a, b) => indexOf(a) - indexOf(b));
}

export type RoomSection = {
  readonly group: RoomGroup;
  readonly heading: string;
  /** Whether the group is folded. Null when it cannot be. */
  readonly isFolded: boolean | null;
  /** The rows in sight. */
  readonly rows: readonly RoomRow[];
};

/**
 * The groups of the list, without empty ones. `folded` is what the person has chosen. A search for a name finds every room that
 * has it, also in folded groups.
 */
export function roomSections(
  rows: readonly RoomRow[],
  {
    folded,
    query,
    projects = [],
  }: {
    readonly folded: ReadonlyMap<RoomGroup, boolean>;
    readonly query: string;
    readonly projects?: readonly ProjectInList[];
  },
): readonly RoomSection[] {
  const words = wordsOf(query);
  const found = rows.filter(({ roomId, title }) => {
    const names = projects.flatMap(({ rooms, name }) => (rooms.has(roomId) ? [name] : []));
    return words.every((word) => inSmall([title, ...names].join(' ')).includes(word));
  });
  // a person who comes back after a while would find an empty list
  const isOnlyOld = found.every(({ group }) => FOLDING_GROUPS.includes(group));
  return ROOM_GROUPS.flatMap((group) => {
    const inGroup = found.filter((row) => row.group === group);
    if (inGroup.length === 0) return [];
    const isFolded = words.length === 0 && FOLDING_GROUPS.includes(group) ? (folded.get(group) ?? !isOnlyOld) : null;
    const heading = groupHeading(group, inGroup.length, isFolded === true);
    return [{ group, heading, isFolded, rows: isFolded ? [] : inGroup }];
  });
}

const inSmall = (text: string) => text.normalize('NFC').toLowerCase();
const wordsOf = (query: string) => inSmall(query).split(/\s+/u).filter(Boolean);
