import { expect, test } from 'vitest';
import { createRoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { encodeRoomLink } from '../../../../lib/room/links/room-link.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import { rememberRoom } from '../../records/saved-rooms.ts';
import { createSharedStore } from '../../records/stores.ts';
import { createAccountRooms } from './account-rooms.ts';

const [ADA, ROOM] = ['a'.repeat(64), 'b'.repeat(64)] as [string, string];

test('a room of the account keeps its name and its beginning on a new computer, at its door and once the person is in', () => {
  const storage = createMemoryStore();
  const records = createSharedStore(storage);
  const clock = createFakeClock();
  const rooms = createAccountRooms({ storage, records, clock, pubkey: ADA, forgetRoomData() {} });
  const { invitation } = createRoomInvitation(true);
  const link = encodeRoomLink('https://rooms.example/j/', { invitation, relays: [], iceUrls: [] });
  rooms.put(ROOM, { link, openedAt: 1, startsAt: 1, name: 'Jonas' }, { secret: null, owner: null });
  rememberRoom(records, { roomId: ROOM, link, openedAt: 2 });
  expect(loadSavedRoom(records, ROOM)?.name).toBeUndefined();
  const kept = { name: 'Jonas', startsAt: 1 };
  expect(rooms.list()).toMatchObject([kept]);
  const room = loadSavedRoom(records, ROOM);
  expect(room && rooms.claim(room)).toMatchObject(kept);
});
