/*
 * Shows the fuse of a room in a real browser page and moves its time by hand, to see what the line
 * displays and announces, and that nothing of it outlives the room.
 */
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { createRoomContext } from '../../open/room-context.ts';
import { createRoomStage } from '../../open/room-stage.ts';
import { showRoomFuse } from './room-fuse.tsx';

test('The last minute of a room is announced once, and its line goes with the room', async () => {
  document.body.innerHTML = '<div id="roomLines"></div>';
  const ticks = createListeners<[now: number]>();
  // The end is at 10,062, so 62 seconds are left and the clock reads 00:01:02.
  const seconds = { now: 10_000, listen: ticks.add };
  const stage = createRoomStage();
  const room = Object.assign(createRoomContext('link', 'Choir'), { page: { stage, seconds } });
  stage.show(room);
  const lines = document.getElementById('roomLines') as HTMLElement;
  showRoomFuse(room as unknown as OpenRoom, lines, { endsAt: 10_062, startsAt: 0, destruct: true });

  await expect.element(page.getByText('00:01:02')).toBeVisible();
  const announced = () => document.getElementById('fuseAnnounce')?.textContent;
  expect(announced()).toBe('');
  // These leave 60 and 59 seconds, both in the final stage, so the announcement must stay the
  // same.
  for (const now of [10_002, 10_003]) {
    ticks.tell(now);
    await expect.poll(announced).toBe('This room self-destructs in under a minute. Save anything you need now.');
  }
  await expect.element(page.getByText('Final seconds · save anything you need now')).toBeVisible();
  stage.show(null);
  // No listener may remain either, or a closed room would go on being drawn.
  expect([lines.childElementCount, ticks.size]).toEqual([0, 0]);
});
