import type { BlockedRow } from '../store/received-rows.ts';

/** After so many edits that the document could not take, nothing more of a person is tried. */
const MOST_BLOCKED = 3;

export const isQuarantined = (blocked: readonly BlockedRow[], person: string): boolean =>
  blocked.filter(({ participant }) => participant === person).length >= MOST_BLOCKED;
