import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createLife } from '../../../../lib/flow/life.ts';
import { createRoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { encodeRoomLink } from '../../../../lib/room/links/room-link.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { personInMemory } from '../../records/records-fixture.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import { markRoomJoined, rememberRoom } from '../../records/saved-rooms.ts';
import { createLeaving } from './leaving.ts';

const roomId = 'ab'.repeat(32);

beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue());
afterEach(() => void vi.restoreAllMocks());

/** A member of a room, on a disk that takes nothing more. */
function setUp() {
  const clock = createFakeClock();
  const records = personInMemory();
  const { invitation } = createRoomInvitation(true);
  const link = encodeRoomLink('https://quendle.example/j/', { relays: [], iceUrls: [], invitation });
  rememberRoom(records, { roomId, link, openedAt: 1 });
  markRoomJoined(records, roomId, 1, 'cd'.repeat(32));
  const disk = { isFull: true };
  const set = (key: string, text: string) => {
    if (disk.isFull) throw new DOMException('The disk is full.', 'QuotaExceededError');
    records.set(key, text);
  };
  const life = createLife();
  const say = vi.fn();
  const changed = vi.fn();
  const leaving = createLeaving({ records: { ...records, set }, clock, life, say, changed });
  const hasLeft = () => loadSavedRoom(records, roomId)?.left === true;
  return { clock, disk, life, say, changed, leaving, hasLeft };
}

test('a member who leaves a room on a full disk reads so, and has left once there is space', async () => {
  const { clock, disk, say, changed, leaving, hasLeft } = setUp();
  leaving.leave(roomId);
  expect([say.mock.lastCall?.[0].kind, leaving.isLeaving(roomId), hasLeft()]).toEqual(['problem', true, false]);
  await clock.pass(60_000);
  expect([say.mock.calls.length, changed.mock.calls.length]).toEqual([1, 0]);
  disk.isFull = false;
  await clock.pass(10_000);
  expect([hasLeft(), leaving.isLeaving(roomId), changed.mock.calls.length]).toEqual([true, false, 1]);
  expect(say.mock.lastCall?.[0].kind).toBe('done');
});

test('a member who comes back before that stays, and nothing is written for a person who has gone', async () => {
  for (const end of ['back', 'gone'] as const) {
    const { clock, disk, life, leaving, hasLeft } = setUp();
    leaving.leave(roomId);
    if (end === 'back') leaving.isBack(roomId);
    else await life.close();
    disk.isFull = false;
    await clock.pass(60_000);
    expect(hasLeft()).toBe(false);
  }
});
