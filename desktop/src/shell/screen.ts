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
  /** Reports the place of another program's window at each change. Null while the window cannot be seen. */
  follow(window: number, report: (bounds: Rect | null) => void): Off;
  /** All windows of a process, also hidden ones. */
  windowsOf(process: number): Promise<readonly number[]>;
  /** Hides new windows of that process until the caller has said what they are. */
  holdNew(process: number): Promise<NewWindows>;
  close(): void;
}

export interface NewWindows {
  /** Claims the next pop-up, to place it over all other windows. Undefined when there is none. */
  take(): Promise<FreeWindow | undefined>;
  /** Shows the next pop-up as a window like any other. */
  letGo(): void;
}

/** A window that belongs to the program alone: nothing else frames, moves or covers it. */
export interface FreeWindow {
  place(bounds: Rect): void;
  /** Cuts the window to these parts. Null gives it back whole. */
  shape(parts: readonly Rect[] | null): void;
  /** Sets the parts that take the pointer from the windows beneath. Null: all parts of the window. */
  press(parts: readonly Rect[] | null): void;
  /** Keeps the window over everything, or directly over or under another window, until the next call. */
  order(place: Order): void;
  /** Gives the window the keyboard. */
  focus(): void;
  /** Tells what the pointer does in `bounds`. No window there hears of it. */
  catchPointer(bounds: Rect, told: (event: PointerMove) => void): Off;
}

export type Order = 'top' | { readonly over: number } | { readonly under: number };

export type PointerMove = Point & { readonly type: 'down' | 'move' | 'up' };
