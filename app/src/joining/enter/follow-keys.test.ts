import { expect, test, vi } from 'vitest';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createRoomContext, type RoomAccess } from '../../open/room-context.ts';
import { createRoomStage } from '../../open/room-stage.ts';
import { createApprovedRooms } from '../../records/approved-rooms.ts';
import { personInMemory } from '../../records/records-fixture.ts';
import { writeSavedRoom } from '../../records/saved-room.ts';
import { createRoomEnded } from '../../room/endings/room-ended.ts';
import { createKeyFollower } from './follow-keys.ts';

const roomId = 'ab'.repeat(32);

test('a room that was ended leaves the screen, also when nothing can be written down any more', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const [clock, store, stage, showStatus] = [createFakeClock(), personInMemory(), createRoomStage(), vi.fn()];
  writeSavedRoom(store, { roomId, link: 'link', openedAt: 1, readAt: 0, readIds: [] });
  store.set = () => {
    throw new Error('The disk is full.');
  };
  const approved = createApprovedRooms({ store, clock, lock: async (_name, work) => work() });
  const archives = { keysInUse: () => new Set<string>() };
  const awaitEnd = () => () => {};
  const ended = createRoomEnded({
    person: { records: store, pubkey: null },
    storage: createMemoryStore(),
    stage,
    showStatus,
    destructs: createListeners(),
  });
  const follow = createKeyFollower({
    isListed: () => true,
    stage,
    showStatus,
    store,
    clock,
    approved,
    archives,
    ended,
    awaitEnd,
  });
  const room = createRoomContext('link', 'Choir');
  room.load({ roomId } as RoomAccess);
  stage.show(room);

  follow(room, roomId).on.closed?.({ reason: 'closed', epoch: 1 });
  expect(stage.shown).toBeNull();
  expect(showStatus).toHaveBeenLastCalledWith({
    kind: 'problem',
    text: 'This room was ended by the person who started it.',
  });
});
