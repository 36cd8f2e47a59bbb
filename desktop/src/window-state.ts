import { readFile } from 'node:fs/promises';
import { isRecord, isWholeNumber } from '../../lib/check.ts';
import { clamp } from '../../lib/clamp.ts';
import { logFailure } from './log-failure.ts';
import type { Display, MainWindow, Rect } from './shell/shell.ts';

/** Where the window stood when it closed: its normal bounds, also when it was maximised. */
export type WindowState = Rect & { readonly maximized: boolean };

/** The window's place, kept from run to run. */
export interface WindowMemory {
  /** Null when nothing usable was kept. */
  read(): Promise<WindowState | null>;
  /** Never fails: without the file the next window opens at the default size. */
  save(state: ReturnType<MainWindow['state']>): Promise<void>;
}

export type WindowMemoryNeeds = { readonly file: string; write(path: string, text: string): Promise<void> };

export const DEFAULTS = { width: 1320, height: 880, minimum: { width: 900, height: 640 } } as const;

/** How much of a window must lie on a display, in each direction, for the person to get hold of it. */
const MIN_VISIBLE = 100;

export function createWindowMemory({ file, write }: WindowMemoryNeeds): WindowMemory {
  return {
    async read() {
      try {
        return readWindowState(JSON.parse(await readFile(file, 'utf8')));
      } catch {
        return null;
      }
    },
    async save({ bounds: { x, y, width, height }, maximized }) {
      try {
        await write(file, JSON.stringify({ x, y, width, height, maximized }));
      } catch (error) {
        logFailure('Window memory: not written', error);
      }
    },
  };
}

export function readWindowState(saved: unknown): WindowState | null {
  if (!isRecord(saved)) return null;
  const { x, y, width, height } = saved;
  if (!isWholeNumber(x) || !isWholeNumber(y) || !isWholeNumber(width) || !isWholeNumber(height)) return null;
  return { x, y, width, height, maximized: saved.maximized === true };
}

/** The bounds to open with. Without a position the system places the window. */
export function restoreBounds(saved: WindowState | null, displays: readonly Display[]): Partial<Rect> {
  const area = saved && displays.map((display) => display.workArea).find((each) => isReachable(saved, each));
  if (!area) return { width: DEFAULTS.width, height: DEFAULTS.height };
  return {
    x: saved.x,
    y: saved.y,
    // the minimum wins over a display that is smaller
    width: clamp(saved.width, DEFAULTS.minimum.width, area.width),
    height: clamp(saved.height, DEFAULTS.minimum.height, area.height),
  };
}

const isReachable = (window: Rect, area: Rect) =>
  overlap(window.x, window.width, area.x, area.width) >= MIN_VISIBLE &&
  overlap(window.y, window.height, area.y, area.height) >= MIN_VISIBLE;

const overlap = (start: number, length: number, otherStart: number, otherLength: number) =>
  Math.min(start + length, otherStart + otherLength) - Math.max(start, otherStart);
