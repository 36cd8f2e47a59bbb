import type { Seconds } from '../../../../lib/flow/clock.ts';

/** The headings of the groups, in the order in which they stand on screen. */
const HEADINGS = {
  pinned: 'Pinned',
  unread: 'Unread',
  recent: 'Recent',
  other: 'Other rooms',
  older: 'Older',
  ended: 'Ended',
} as const;

export type RoomGroup = keyof typeof HEADINGS;

export const ROOM_GROUPS = Object.keys(HEADINGS) as readonly RoomGroup[];

/** Groups that begin folded, because people rarely look for their rooms. */
export const FOLDING_GROUPS: readonly RoomGroup[] = ['older', 'ended'];

export type GroupedRoom = {
  readonly pinned: boolean;
  readonly ended: boolean;
  readonly unread: boolean;
  /** When something last happened there; 0 for never. */
  readonly activity: Seconds;
};

const RECENT_SECONDS = 7 * 24 * 60 * 60;

export function roomGroup({ pinned, ended, unread, activity }: GroupedRoom, now: Seconds): RoomGroup {
  if (pinned) return 'pinned';
  if (ended) return 'ended';
  if (unread) return 'unread';
  if (activity <= 0) return 'other';
  return now - activity <= RECENT_SECONDS ? 'recent' : 'older';
}

export const groupHeading = (group: RoomGroup, count: number, isFolded: boolean): string =>
  isFolded ? `${HEADINGS[group]} · ${count}` : HEADINGS[group];
