import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import type { SavedRoom } from '../../records/saved-room.ts';
import { watchRooms } from './watch-rooms.ts';
import type { SavedRoomWatch } from './watch-saved-room.ts';

const saved = (count: number): readonly SavedRoom[] =>
  Array.from({ length: count }, (_, index) => ({
    roomId: `${index}`,
    link: `link ${index}`,
    openedAt: 1,
    readAt: 0,
    readIds: [],
  }));

test('rooms are opened bit by bit, swept by one timer, and closed when they are not wanted any more', async () => {
  const clock = createFakeClock();
  const later = vi.spyOn(clock, 'later');
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const open = new Set<string>();
  const sweep = vi.fn();
  const asked: string[] = [];
  const watches = watchRooms({
    clock,
    open({ roomId }) {
      asked.push(roomId);
      if (roomId === '1') return null;
      if (roomId === '2') throw new Error('no such link');
      open.add(roomId);
      const isReplaced = () => roomId === '3';
      return { watch: { sweep }, isReplaced, close: () => open.delete(roomId) } as unknown as SavedRoomWatch;
    },
  });

  const rooms = saved(100);
  watches.watch(rooms);
  expect(open.size).toBe(0);
  await clock.pass(60);
  expect(open.size).toBeLessThan(10);
  await clock.pass(3000);
  expect(open.size).toBe(98);

  later.mockClear();
  await clock.pass(10_000);
  expect([sweep.mock.calls.length, later.mock.calls.length]).toEqual([2 * 98, 2]);

  // a room that cannot be opened is not tried again and again
  watches.watch(rooms.slice(0, 10));
  await clock.pass(5000);
  expect([open.size, asked.length]).toEqual([8, 100]);
  watches.watch(rooms.slice(1, 11));
  await clock.pass(100);
  expect([...open]).toEqual(['3', '4', '5', '6', '7', '8', '9', '10']);

  for (const roomId of ['1', '3', '4']) watches.endReplaced(roomId);
  expect([...open]).toEqual(['4', '5', '6', '7', '8', '9', '10']);

  watches.close();
  later.mockClear();
  await clock.pass(10_000);
  expect([open.size, later.mock.calls.length]).toEqual([0, 0]);
});
