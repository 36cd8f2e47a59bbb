import type { Rect } from '../../../lib/desktop-bridge.ts';

export type Off = () => void;
export type Point = { readonly x: number; readonly y: number };

/**
 * The screen, where the system lets programs place their windows over all others. Places are in its real pixels, and
 * windows are known by the system's own numbers.
 */
export interface Screen {
  pointer(): Promise<Point>;
  /** The displays, as captures name them. */
  outputs(): Promise<readonly { readonly captureId: string; readonly bounds: Rect }[]>;
  onOutputs(changed: () => void): Off;
  /** Where another program's window stands, at each change; null while it cannot be seen. */
  follow(window: number, report: (bounds: Rect | null) => void): Off;
  /** All that a process shows or could show. */
  windowsOf(process: number): Promise<readonly number[]>;
  /** From here on, new windows of that process are seen only once somebody has said what they are. */
  holdNew(process: number): Promise<NewWindows>;
  close(): void;
}

export interface NewWindows {
  /** The next pop-up is to lie over everything. Undefined when there is none. */
  take(): Promise<FreeWindow | undefined>;
  /** The next pop-up is a window like any other. */
  letGo(): void;
}

/** A window that belongs to the program alone: nothing else frames, moves or covers it. */
export interface FreeWindow {
  place(bounds: Rect): void;
  /** There is a window only in these parts of it; null: everywhere. */
  shape(parts: readonly Rect[] | null): void;
  /** There the pointer does not go to what lies beneath; null: wherever there is a window. */
  press(parts: readonly Rect[] | null): void;
  /** Over everything, or directly over or under another window. Holds until the next call. */
  order(place: Order): void;
  /** Keys go to it. */
  focus(): void;
  /** All that the pointer does in `bounds` is told instead of going to any window there. */
  catchPointer(bounds: Rect, told: (event: PointerMove) => void): Off;
}

export type Order = 'top' | { readonly over: number } | { readonly under: number };

export type PointerMove = Point & { readonly type: 'down' | 'move' | 'up' };
