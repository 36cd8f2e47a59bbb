/*
 * Checks that destructHeadsUp picks one room out of four, leaving out one that merely ends, one
 * that is already over and one with six more days to go.
 */
import { expect, test, vi } from 'vitest';
import { personInMemory } from '../../records/records-fixture.ts';
import type { SavedRoom } from '../../records/saved-room.ts';
import { destructHeadsUp } from './heads-up.ts';

const DAY = 86_400;

test('people hear once of a room that will soon destroy itself, and of no other', () => {
  const records = personInMemory();
  const tell = vi.fn();
  const room = (digit: string, change: Partial<SavedRoom>): SavedRoom => {
    const [roomId, endsAt] = [digit.repeat(64), 3 * DAY];
    return { roomId, link: digit, openedAt: 0, readAt: 0, readIds: [], startsAt: 0, endsAt, name: digit, ...change };
  };
  const rooms = [
    room('a', { destruct: true }),
    room('b', {}),
    room('c', { destruct: true, endedAt: DAY }),
    room('d', { destruct: true, endsAt: 9 * DAY }),
  ];
  const look = (secondsLeft: number) => destructHeadsUp(records, rooms, 3 * DAY - secondsLeft, tell);
  look(3601);
  expect(tell).not.toHaveBeenCalled();
  // Both looks fall into the red stage, while 3601 seconds did not. The second finds the record
  // that the first wrote, so tell is called once.
  for (const left of [600, 590]) look(left);
  expect(tell.mock.calls).toEqual([[{ roomId: 'a'.repeat(64), title: 'a' }, 'a self-destructs in 10 minutes.']]);
});
