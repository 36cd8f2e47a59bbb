import { expect, test } from 'vitest';
import { createRoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { encodeRoomLink } from '../../../../lib/room/links/room-link.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import { markRoomJoined, markRoomRead, rememberRoom } from '../../records/saved-rooms.ts';
import { createSharedStore } from '../../records/stores.ts';
import { createAccountRooms } from './account-rooms.ts';

const [ADA, ROOM, EVE] = ['a'.repeat(64), 'b'.repeat(64), 'e'.repeat(64)] as [string, string, string];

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

test('what an account has read on its other devices stays apart from what another person has read here', () => {
  const storage = createMemoryStore();
  const records = createSharedStore(storage);
  const { invitation } = createRoomInvitation(true);
  const link = encodeRoomLink('https://rooms.example/j/', { invitation, relays: [], iceUrls: [] });
  rememberRoom(records, { roomId: ROOM, link, openedAt: 1 });
  markRoomJoined(records, ROOM, 1, EVE);
  markRoomRead(records, ROOM, 900);

  const rooms = createAccountRooms({ storage, records, clock: createFakeClock(), pubkey: ADA, forgetRoomData() {} });
  rooms.put(ROOM, { link, openedAt: 1 }, { secret: null, owner: null });
  const reads = () => rooms.list().map(({ readAt }) => readAt);
  // as her phone tells it
  markRoomRead(rooms.recordsOf(ROOM), ROOM, 500);
  expect([reads(), loadSavedRoom(records, ROOM)?.readAt]).toEqual([[500], 900]);

  markRoomJoined(records, ROOM, 2, ADA);
  const room = loadSavedRoom(records, ROOM);
  if (room) rooms.claim(room);
  expect(reads()).toEqual([500]);
});
