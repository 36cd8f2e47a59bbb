import { isFiniteNumber } from '../../../lib/check.ts';
import { type Clock, every } from '../../../lib/flow/clock.ts';
import type { Off, Rect, Shell } from '../shell/shell.ts';

export type WatchWindowNeeds = {
  readonly clock: Clock;
  /** Follows the window: a line of JSON with its bounds again and again, and any other while it cannot be seen. */
  launch(captureId: string, line: (text: string) => void, ended: () => void): Off;
};

const WINDOW = /^window:0*[1-9]\d*:\d+$/;
const FARTHEST = 100_000;
const LONGEST_LINE = 512;
/** A window's last place counts for so long. Marks must not stay behind when the window moves and no report comes. */
const FRESH_MS = 300;
const LOOK_EVERY_MS = 150;
const LINE_EVERY_MS = 100;

/** Reports the bounds of a shared window, and null while they are not known. */
export function watchShareWindow(
  captureId: string,
  report: (bounds: Rect | null) => void,
  { clock, launch }: WatchWindowNeeds,
): Off {
  if (!WINDOW.test(captureId)) {
    report(null);
    return () => {};
  }
  let heardAt = clock.steadyMs();
  let isOver = false;
  const tell = (bounds: Rect | null) => {
    if (!isOver) report(bounds);
  };
  const hear = (text: string) => {
    heardAt = clock.steadyMs();
    tell(readLine(text));
  };
  const ends = [
    every(clock, LOOK_EVERY_MS, () => clock.steadyMs() > heardAt + FRESH_MS && tell(null)),
    launch(captureId, hear, () => tell(null)),
  ];
  return () => {
    isOver = true;
    for (const end of ends) end();
  };
}

/** Follows a window by the shell, on systems where that can do so. */
export const followByShell =
  (shell: Pick<Shell, 'follow'>, clock: Clock): WatchWindowNeeds['launch'] =>
  (captureId, line) => {
    let latest: Rect | null = null;
    const say = () => line(JSON.stringify(latest));
    const ends = [
      every(clock, LINE_EVERY_MS, say),
      shell.follow(captureId, (bounds) => {
        latest = bounds;
        say();
      }),
    ];
    return () => {
      for (const end of ends) end();
    };
  };

function readLine(text: string): Rect | null {
  if (text.length >= LONGEST_LINE) return null;
  try {
    const value: unknown = JSON.parse(text);
    return validWindowBounds(value) ? value : null;
  } catch {
    return null;
  }
}

export function validWindowBounds(value: unknown): value is Rect {
  const { x, y, width, height } = Object(value) as Partial<Rect>;
  const isNear = (length: unknown) => isFiniteNumber(length) && Math.abs(length) <= FARTHEST;
  return [x, y, width, height].every(isNear) && (width as number) > 0 && (height as number) > 0;
}
