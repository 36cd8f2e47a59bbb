import { expect, test } from 'vitest';
import { watchRoomName } from '../../../lib/chat/room-name.ts';
import { createWorld, openSession, roomId } from '../../../lib/session/session-fixture.ts';
import { createRoomContext } from '../open/room-context.ts';
import { personInMemory } from '../records/records-fixture.ts';
import { loadSavedRoom, writeSavedRoom } from '../records/saved-room.ts';
import { followRoomName } from './follow-room-name.ts';

test('a room is called what its people call it, on screen, in the list and on the next visit', async () => {
  const { clock, relay } = createWorld();
  const [ann, ben] = [openSession({ clock, relay }, 'Ann'), openSession({ clock, relay }, 'Ben')];
  for (const session of [ann, ben]) await session.join();
  const records = personInMemory();
  writeSavedRoom(records, { roomId, link: 'link', name: 'Old', openedAt: 1, readAt: 0, readIds: [] });
  const needs = { session: ben, records, clock, random: () => 0 };
  const visit = () => {
    const room = createRoomContext('link', 'Old');
    room.onClose(followRoomName({ ...needs, room }));
    return room;
  };

  const room = visit();
  await watchRoomName(ann, { clock, random: () => 0, onChange() {} }).rename('Choir');
  await clock.pass(5);
  expect([room.title, loadSavedRoom(records, roomId)?.name]).toEqual(['Choir', 'Choir']);
  await room.close();
  expect(visit().title).toBe('Choir');
});
