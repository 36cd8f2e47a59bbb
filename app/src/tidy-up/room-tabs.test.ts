/*
 * Plays several windows of one device in one process, joined by an in-memory channel and a shared
 * fake clock. Each window's open room is a plain variable that `leave` clears, so the answers to a
 * probe follow from it. The retry schedule is stepped through on such a clock too.
 */
import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createRetrySchedule } from './retry-schedule.ts';
import { createRoomTabs, type RoomTabsNeeds } from './room-tabs.ts';

const [CHOIR, GARDEN] = ['c'.repeat(64), 'd'.repeat(64)];

/** What the windows of one device say to each other. */
function createChannels() {
  const windows = new Set<(event: MessageEvent) => void>();
  return (): RoomTabsNeeds['channel'] => {
    let own = (_event: MessageEvent) => {};
    return {
      postMessage(data) {
        // The sender is skipped, and the others hear only after `postMessage` has returned.
        for (const hear of windows) if (hear !== own) queueMicrotask(() => hear({ data } as MessageEvent));
      },
      addEventListener(_type: string, hear: unknown) {
        own = hear as typeof own;
        windows.add(own);
      },
      close: () => void windows.delete(own),
    };
  };
}

test('other windows leave the room, and one that does not is noticed', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const clock = createFakeClock();
  const openChannel = createChannels();
  const open = (room: string | null, leaves = true) => {
    const window = { room };
    const leave = async () => {
      if (!leaves) throw new Error('This window hangs.');
      window.room = null;
    };
    const tabs = createRoomTabs({ channel: openChannel(), clock, isOpen: (each) => each === window.room, leave });
    return { window, tabs };
  };
  const here = open(null);
  const [choir, garden] = [open(CHOIR), open(GARDEN)];
  const leaveOthers = async (room: string) => {
    // Not awaited yet: the probe waits out its 600 ms on the fake clock. With 8000 ms for leaving
    // that makes 8600, so 9000 covers both.
    const leaving = here.tabs.leaveOthers(room);
    await clock.pass(9000);
    return leaving;
  };
  expect(await leaveOthers(CHOIR)).toBe(true);
  expect([choir.window.room, garden.window.room]).toEqual([null, GARDEN]);
  // This window answers the probe but never says `left`, so the result is false although the other
  // one leaves.
  open(GARDEN, false);
  expect([await leaveOthers(GARDEN), garden.window.room]).toEqual([false, null]);
});

test('what failed is tried again ever more rarely, and never given up', async () => {
  const clock = createFakeClock();
  const schedule = createRetrySchedule(clock);
  const waits: number[] = [];
  for (let tries = 0; tries < 12; tries++) {
    schedule.failed(CHOIR);
    const since = clock.steadyMs();
    // Whole minutes are passed, so a wait is counted rounded up to the next one.
    while (!schedule.isDue(CHOIR)) await clock.pass(60_000);
    waits.push((clock.steadyMs() - since) / 60_000);
  }
  // Doubling 256 would give 512, but waits stop growing at 360 minutes.
  expect(waits).toEqual([1, 2, 4, 8, 16, 32, 64, 128, 256, 360, 360, 360]);
  schedule.failed(CHOIR);
  schedule.forget(CHOIR);
  expect(schedule.isDue(CHOIR)).toBe(true);
});
