import type { EpochRefusal } from '../errors.ts';

/** The facts that decide whether a person may have the room's newer keys. */
export type RoomDoor = {
  readonly closed: () => boolean;
  readonly removed: () => ReadonlySet<string>;
  /** Whether a member has admitted the person, who otherwise only holds the room's first secret. */
  readonly known: (participant: string) => boolean;
};

/**
 * Whether everybody who holds the room's first secret may have its newer keys. After the first removal a member has to decide about
 * each guest: removed people hold the secret too, and could return under another name.
 */
export const isSecretEnough = (removed: ReadonlySet<string>): boolean => removed.size === 0;

export function refusalOf(participant: string, { closed, removed, known }: RoomDoor): EpochRefusal | null {
  if (closed()) return 'closed';
  const gone = removed();
  if (gone.has(participant)) return 'removed';
  return !isSecretEnough(gone) && !known(participant) ? 'unknown' : null;
}
