import type { EpochRefusal } from '../errors.ts';

/** The facts that decide whether a person may have the room's newer keys. */
export type RoomDoor = {
  readonly closed: () => boolean;
  readonly removed: () => ReadonlySet<string>;
  /** Whether a member has admitted the person, who otherwise only holds the room's first secret. */
  readonly known: (participant: string) => boolean;
};

/**
 * Until the first removal, it is enough to hold the room's secret. After that it is not: removed people hold it too, and could
 * return under another name.
 */
export function refusalOf(participant: string, { closed, removed, known }: RoomDoor): EpochRefusal | null {
  if (closed()) return 'closed';
  const gone = removed();
  if (gone.has(participant)) return 'removed';
  return gone.size > 0 && !known(participant) ? 'unknown' : null;
}
