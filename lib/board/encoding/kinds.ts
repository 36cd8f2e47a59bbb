/** The event kinds in which boards travel. */
export const BOARD_UPDATE_KIND = 1470;
export const BOARD_SNAPSHOT_KIND = 1471;
export const BOARD_RECORD_KIND = 1472;
export const BOARD_PRESENCE_KIND = 20471;

export type BoardKind =
  typeof BOARD_UPDATE_KIND | typeof BOARD_SNAPSHOT_KIND | typeof BOARD_RECORD_KIND | typeof BOARD_PRESENCE_KIND;

/**
 * What one event carries: `u` a part of an edit, `m` a part of a member's note, `s` a part of a snapshot, `x` a device approval that its
 * person has taken back, `r` the record of who is on the board, `p` where a member is at work.
 */
export type PayloadType = 'u' | 'm' | 's' | 'x' | 'r' | 'p';

/** The payloads that may travel in several events. */
export type PartedType = 'u' | 'm' | 's';

/** The most bytes of one part, before they are written as text. */
export const MAX_PART_BYTES = 22_528;

export const MAX_PARTS: Readonly<Record<PartedType, number>> = { u: 64, m: 4, s: 64 };

/** The largest edit that can travel. */
export const MAX_UPDATE_BYTES = MAX_PART_BYTES * MAX_PARTS.u;

/** The longest content of any of these events: the sealed text of the largest padding. */
export const MAX_CONTENT_LENGTH = 43_780;

/** How far one client id can count in a board's document. */
export const MAX_CLOCK = 2 ** 24;
