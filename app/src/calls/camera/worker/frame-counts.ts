import type { Clock } from '../../../../../lib/flow/clock.ts';
import type { CameraPath, CameraStats } from '../camera-orders.ts';

const WINDOW_MS = 1000;

/** Counts what became of the frames, and how long they took. */
export function countFrames(clock: Clock) {
  const frames = { passthrough: 0, composite: 0, cover: 0, 'blur-all': 0 };
  let pace = { fps: 0, frameCostMs: 0 };
  let since = clock.steadyMs();
  let count = 0;
  let cost = 0;

  return {
    add(path: CameraPath, milliseconds: number): void {
      frames[path] += 1;
      count += 1;
      cost += milliseconds;
      const passed = clock.steadyMs() - since;
      if (passed < WINDOW_MS) return;
      pace = { fps: Math.round((count / passed) * 1000), frameCostMs: cost / count };
      since += passed;
      count = 0;
      cost = 0;
    },
    get all(): CameraStats {
      return { frames: { ...frames }, ...pace };
    },
  };
}
