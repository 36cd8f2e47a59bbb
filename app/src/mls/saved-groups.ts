import type { PersonaCoordinator } from '../../../lib/mls/custody/types.ts';
import { listMlsRooms, readMlsRoom } from '../../../lib/mls/rooms/room-list.ts';
import { readWitnessed, type TableOwner } from '../../../lib/mls/rooms/session-table.ts';
import type { RoomBinding } from '../../../lib/mls/rooms/types.ts';
import { Refusal } from './account.ts';

export type SavedGroup = {
  readonly session: string;
  readonly name: string;
  readonly binding: RoomBinding;
  /** The person has joined by another one's invitation. */
  readonly hasJoined: boolean;
};

/** All groups that a person has in this browser, as their witness confirms them. */
export async function savedGroups(coordinator: PersonaCoordinator, owner: TableOwner): Promise<readonly SavedGroup[]> {
  const found = await readWitnessed(coordinator, owner, async (view) => {
    const saved: SavedGroup[] = [];
    for (const session of await listMlsRooms(view)) {
      const { name, binding, join } = await readMlsRoom(view, session);
      saved.push({ session, name, binding, hasJoined: join !== undefined });
    }
    return saved;
  });
  if (found.state === 'active') return found.value;
  // without keys there are no groups
  if (found.state === 'pending' && found.reason === 'not-enrolled') return [];
  throw new Refusal(`Saved room check ${found.state}.`);
}

/** Whether a group has this device under that rendezvous key. It could have it under no other. */
export const goesBy = async (coordinator: PersonaCoordinator, owner: TableOwner, key: string): Promise<boolean> =>
  (await savedGroups(coordinator, owner)).some(({ binding }) => binding.rendezvousKey === key);
