import type { EpochRefusal } from '../errors.ts';

/** What decides whether somebody may have the room's newer keys. */
export type RoomDoor = {
  readonly closed: () => boolean;
  readonly removed: () => ReadonlySet<string>;
  /** Whether the person was let in by somebody, and not only holds the room's first secret. */
  readonly known: (participant: string) => boolean;
};

/**
 * Until somebody is removed, holding the room's secret is enough. After that it is not: the removed hold it too, and could
 * come back under another name.
 */
export function refusalOf(participant: string, { closed, removed, known }: RoomDoor): EpochRefusal | null {
  if (closed()) return 'closed';
  const gone = removed();
  if (gone.has(participant)) return 'removed';
  return gone.size > 0 && !known(participant) ? 'unknown' : null;
}
