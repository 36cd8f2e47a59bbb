import { isRoomName } from './fields.ts';
import { type RoomCalls, withValue } from './room-calls.ts';
import { mustHold } from './room-error.ts';
import type { DriverOutcome, RoomCustody } from './types.ts';

export interface RoomRenaming {
  /** Changes the name that this person has for a group. The other members have names of their own. */
  rename(custody: RoomCustody, session: string, name: string): Promise<DriverOutcome<void>>;
}

export const createRoomRenaming = (rooms: RoomCalls): RoomRenaming => ({
  rename: (custody, id, name) =>
    rooms.call(custody, async (call) => {
      mustHold(isRoomName(name), 'malformed');
      const renamed = await rooms.step(call, id, {
        take: async () => ({ snapshot: null, events: [], outbound: [] }),
        keep: (record) => ({ ...record, name }),
      });
      return withValue(renamed, () => undefined);
    }),
});
