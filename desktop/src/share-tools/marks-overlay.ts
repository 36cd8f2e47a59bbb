import { clamp } from '../../../lib/clamp.ts';
import type { CaptureSource } from '../../../lib/desktop-bridge.ts';
import type { ChildWindow, Off, Rect, Shell } from '../shell/shell.ts';
import { overlayBounds } from './box-geometry.ts';
import { displayUnder } from './displays.ts';
import type { MarksOverlay } from './share-tools.ts';

export type MarksOverlayNeeds = {
  readonly shell: Pick<Shell, 'displays' | 'onDisplays'>;
  /** The screen or window that the person shares. */
  capture(): CaptureSource | null;
  /** Reports the bounds of a shared window, and null while it cannot be seen. */
  watch(captureId: string, report: (bounds: Rect | null) => void): Off;
  send(channel: 'desktop:marks-drawing', isDrawing: boolean): void;
};

const TOOLS = { width: 290, height: 48 };

/**
 * The members' drawings on a shared screen or window, over the real one. The page paints them, and a small bar with their
 * buttons.
 */
export function createMarksOverlay({ shell, capture, watch, send }: MarksOverlayNeeds): MarksOverlay {
  let board: ChildWindow | null = null;
  let tools: ChildWindow | null = null;
  /** Null while the marks are not to be seen. */
  let bounds: Rect | null = null;
  let isDrawing = false;
  let stopFollowing: Off | undefined;

  function turn(on: boolean): void {
    if (!board || on === isDrawing) return;
    isDrawing = on;
    board.takeMouse(on);
    if (on) tools?.focus(); // Escape works only while the bar has the focus
    send('desktop:marks-drawing', on);
    void placeTools();
  }

  function show(next: Rect | null): void {
    bounds = next;
    if (next) board?.setBounds(next);
    else turn(false);
    board?.show(next !== null);
    void placeTools();
  }

  /** Places the bar above the upper right corner of the shared screen or window, where there is room. */
  async function placeTools(): Promise<void> {
    tools?.show(bounds !== null);
    if (!tools || !bounds) return;
    const area = displayUnder(bounds, await shell.displays())?.workArea;
    if (!area || !bounds) return;
    const { width, height } = TOOLS;
    const x = clamp(bounds.x + bounds.width - width, area.x, area.x + area.width - width);
    const y = clamp(bounds.y - height, area.y, area.y + area.height - height);
    tools?.setBounds({ x: Math.round(x), y: Math.round(y), width, height });
  }

  async function placeOverDisplay(): Promise<void> {
    const place = overlayBounds(capture(), await shell.displays());
    if (place) show(place);
    else close();
  }

  function follow(window: ChildWindow): Off {
    const shared = capture();
    if (shared?.kind !== 'window') {
      void placeOverDisplay();
      return shell.onDisplays(() => void placeOverDisplay());
    }
    window.above(shared.captureId);
    return watch(shared.captureId, (next) => {
      // the window's place is reported several times a second
      const isThere = next !== null && JSON.stringify(next) === JSON.stringify(bounds);
      if (!isThere) show(next);
    });
  }

  function forget(): void {
    stopFollowing?.();
    stopFollowing = undefined;
    board = null;
    bounds = null;
    isDrawing = false;
  }

  function close(): void {
    const open = [board, tools];
    forget();
    tools = null;
    for (const window of open) window?.close();
  }

  return {
    attach(window) {
      const before = board;
      forget();
      before?.close();
      board = window;
      window.show(false);
      window.shapeByPicture();
      window.on('closed', () => board === window && close());
      stopFollowing = follow(window);
    },
    attachTools(window) {
      tools?.close();
      tools = window;
      window.show(false);
      window.setShape(null);
      window.on('closed', () => {
        if (tools !== window) return;
        tools = null;
        turn(false);
      });
      void placeTools();
    },
    action(action, value) {
      if (action === 'draw' && typeof value === 'boolean') turn(value);
    },
    close,
  };
}
