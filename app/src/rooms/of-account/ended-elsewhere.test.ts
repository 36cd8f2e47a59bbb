/*
 * Puts a room into the account's list only, as if another device had joined it, and then reports
 * its link as ended. The notice reaches the list through the page's ending code, and the room must
 * count as over there, whether the records are shared or the person's own.
 */
import { expect, test } from 'vitest';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { createRoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { encodeRoomLink } from '../../../../lib/room/links/room-link.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import { createEndNotices } from '../../joining/link/end-notice.ts';
import { createRoomStage } from '../../open/room-stage.ts';
import { isRoomOver, listRoomRecords, roomStores } from '../../records/saved-room.ts';
import { createPersonStore, createSharedStore } from '../../records/stores.ts';
import { createRoomEnded } from '../../room/endings/room-ended.ts';
import { createAccountRooms } from './account-rooms.ts';

const [CEM, ROOM] = ['c'.repeat(64), 'a'.repeat(64)];

test.each(['shared', 'own'])(
  'a room that was joined and ended on another device is over in this list, too, once its link says so (%s records)',
  (kind) => {
    const [clock, storage] = [createFakeClock(), createMemoryStore()];
    const records = kind === 'own' ? createPersonStore(storage, CEM) : createSharedStore(storage);
    const person = { records, pubkey: CEM };
    const rooms = createAccountRooms({ storage, records, pubkey: CEM, clock, forgetRoomData() {} });
    const { invitation } = createRoomInvitation(true);
    const link = encodeRoomLink('https://rooms.example/j/', { relays: [], iceUrls: [], invitation });
    // Nothing is saved as joined on this device, and the entry has neither secret nor owner, so
    // the link is what ties the notice to this room.
    rooms.put(ROOM, { link, openedAt: 1 }, { secret: null, owner: null });
    // `isRoomOver` is given seconds, while the clock counts milliseconds.
    const isOver = () => rooms.list().map((room) => isRoomOver(room, clock.nowMs() / 1000));
    expect(isOver()).toEqual([false]);

    const page = {
      storage,
      stage: createRoomStage(),
      destructs: createListeners<[string, boolean]>(),
      showStatus() {},
    };
    const notices = createEndNotices({
      clock,
      rooms: () => roomStores(storage, person).flatMap(listRoomRecords),
      ended: createRoomEnded({ ...page, person }),
      openPool: createMemoryRelay().connect,
    });
    notices.found(link, { ended: true, destruct: false });
    // Checked without waiting, so the entry has to change within the call of `found`.
    expect(isOver()).toEqual([true]);
  },
);
