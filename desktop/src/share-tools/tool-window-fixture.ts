import { createListeners } from '../../../lib/flow/listeners.ts';
import type { ChildWindow, Rect } from '../shell/shell.ts';

/** A window that exists only in memory. */
export function fakeToolWindow() {
  const listeners = { move: createListeners(), resize: createListeners(), closed: createListeners() };
  const log: string[] = [];
  let bounds: Rect = { x: 0, y: 0, width: 1, height: 1 };
  let shape: readonly Rect[] | null = [];
  let isClosed = false;
  let isShown = true;
  const window: ChildWindow = {
    bounds: () => bounds,
    setBounds(next) {
      const isResized = next.width !== bounds.width || next.height !== bounds.height;
      bounds = next;
      listeners[isResized ? 'resize' : 'move'].tell();
    },
    setShape(next) {
      shape = next;
    },
    shapeByPicture: () => void log.push('picture'),
    takeMouse: (on) => void log.push(`mouse ${on}`),
    onTop: (on) => void log.push(`top ${on}`),
    above: (captureId) => void log.push(`above ${captureId}`),
    show(on) {
      isShown = on;
    },
    focus: () => void log.push('focus'),
    close() {
      if (isClosed) return;
      isClosed = true;
      listeners.closed.tell();
    },
    on: (event, listener) => listeners[event].add(listener),
  };
  return {
    ...window,
    log,
    get shape() {
      return shape;
    },
    get isClosed() {
      return isClosed;
    },
    get isShown() {
      return isShown;
    },
  };
}
