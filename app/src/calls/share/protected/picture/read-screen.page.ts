import { expect, test } from 'vitest';
import { pause, systemClock } from '../../../../../../lib/flow/clock.ts';
import { readScreen } from './read-screen.ts';

/** The page has no time for anything else meanwhile. */
function work(milliseconds: number): void {
  const until = performance.now() + milliseconds;
  while (performance.now() < until);
}

/** Gives how many frames came. The person ends the share while the page is busy. */
async function shareFromBusyPage(): Promise<number> {
  const [track] = (await navigator.mediaDevices.getDisplayMedia()).getVideoTracks() as [MediaStreamTrack];
  const frames = readScreen(track, systemClock);
  let [count, shown] = [0, null as VideoFrame | null];
  const reading = frames.follow((frame) => {
    shown?.close();
    shown = frame;
    count++;
    work(60);
  });
  await pause(systemClock, 600);
  work(90);
  const ended = frames.end();
  work(200);
  await ended;
  track.stop();
  await reading;
  shown?.close();
  return count;
}

test('a screen that is shared again and again never stands still', async () => {
  const counts: number[] = [];
  for (let share = 0; share < 6; share++) counts.push(await shareFromBusyPage());
  expect(Math.min(...counts)).toBeGreaterThan(1);
});
