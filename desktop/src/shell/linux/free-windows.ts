import { setTimeout as pause } from 'node:timers/promises';
import type { FreeWindow, Order, PointerMove } from '../screen.ts';
import type { Rect } from '../shell.ts';
import { ask, ignoreGone, type XConnection } from './x-connection.ts';
import { frameOf, openHolder } from './x-windows.ts';

/**
 * Windows that lie over everything. The window manager would put them below a program that fills the screen, and the engine
 * takes every shape off its own ones. So each gets into a holder, which belongs to neither.
 */
export type FreeWindows = { free(window: number): FreeWindow };

type Held = {
  readonly window: number;
  readonly holder: number;
  bounds: Rect;
  order: Order;
  readonly catchers: Set<number>;
};

const [OVER, UNDER] = [0, 1];
const INPUT_ONLY = 2;
const TO_POINTER = 1;
/** Kinds of shape: where a window is seen, and where it is pressed. */
const [SEEN, PRESSED] = [0, 2];
const SET = 0;
const NO_BITMAP = 0;
/** The longest request that every server takes. */
const MOST_PARTS = 32_000;
/** ButtonPress, ButtonRelease and PointerMotion. */
const POINTER_EVENTS = 0x4c;
const OF_ITSELF = 0x20000;
const POINTER: Readonly<Record<string, PointerMove['type']>> = {
  ButtonPress: 'down',
  MotionNotify: 'move',
  ButtonRelease: 'up',
};
const MAIN_BUTTON = 1;
const UNMAPPED = 0;
/** The engine asks by itself to show a window, and does so within this time. */
const SHOWN_WITHIN_MS = 100;
const SETTLES_MS = 1500;
const LOOK_EVERY_MS = 20;

export function createFreeWindows(x: XConnection): FreeWindows {
  const { client, shape, root } = x;
  const all = new Map<number, Held>();
  let isOrdering = false;

  x.on(({ name, parent, overrideRedirect }, window) => {
    const held = all.get(window);
    if (held && name === 'MapRequest') client.MapWindow(window, ignoreGone);
    else if (held && name === 'ConfigureRequest') tellPlace(held);
    else if (held && name === 'DestroyNotify') {
      all.delete(window);
      client.DestroyWindow(held.holder, ignoreGone);
    }
    // a program that raises its window undoes the order, and only this event tells of that
    const isRaised = (name === 'ConfigureNotify' || name === 'MapNotify') && !overrideRedirect;
    if (!isRaised || held || window === root || parent || all.size === 0 || isOrdering) return;
    isOrdering = true;
    setImmediate(async () => {
      isOrdering = false;
      for (const each of all.values()) await putInOrder(each);
    });
  });

  async function putInOrder(held: Held): Promise<void> {
    const { holder, order, catchers } = held;
    let place: { stackMode: number; sibling?: number } = { stackMode: OVER };
    if (order !== 'top') {
      const sibling = await frameOf(x, 'over' in order ? order.over : order.under);
      // the window may have got another order meanwhile
      if (sibling === null || held.order !== order) return;
      place = { sibling, stackMode: 'over' in order ? OVER : UNDER };
    }
    for (const each of [...catchers, holder]) client.ConfigureWindow(each, place, ignoreGone);
  }

  /** X tells a window where it lies in its holder; what it wants to know is where it lies on the screen. */
  function tellPlace({ window, bounds }: Held): void {
    const place = { wid: window, wid1: window, aboveSibling: 0, borderWidth: 0, overrideRedirect: 0, ...bounds };
    client.SendEvent(window, 0, OF_ITSELF, { name: 'ConfigureNotify', ...place }, ignoreGone);
  }

  function place(held: Held, bounds: Rect): void {
    held.bounds = bounds;
    const { width, height } = bounds;
    client.ConfigureWindow(held.holder, { ...bounds }, ignoreGone);
    client.ConfigureWindow(held.window, { x: 0, y: 0, width, height }, ignoreGone);
    tellPlace(held);
  }

  /**
   * The window manager may have been quicker: then it takes the window back into a frame of its own, or the engine's request to
   * show it has gone there and comes to nothing.
   */
  async function keep({ window, holder }: Held): Promise<void> {
    const began = Date.now();
    for (; Date.now() < began + SETTLES_MS; await pause(LOOK_EVERY_MS)) {
      const [tree, attributes] = await Promise.all([
        ask<{ readonly parent: number }>((answer) => client.QueryTree(window, answer)),
        ask<{ readonly mapState: number }>((answer) => client.GetWindowAttributes(window, answer)),
      ]);
      if (!tree || !attributes) return;
      const isLate = Date.now() > began + SHOWN_WITHIN_MS;
      if (tree.parent !== holder) client.ReparentWindow(window, holder, 0, 0, ignoreGone);
      else if (attributes.mapState === UNMAPPED && isLate) client.MapWindow(window, ignoreGone);
    }
  }

  function openCatcher({ x: left, y: top, width, height }: Rect): number {
    const id = client.AllocID();
    const attributes = { overrideRedirect: 1, eventMask: POINTER_EVENTS };
    client.CreateWindow(id, root, left, top, width, height, 0, 0, INPUT_ONLY, 0, attributes, ignoreGone);
    client.MapWindow(id, ignoreGone);
    return id;
  }

  /** Gives the window a shape. Null gives it back whole. */
  function cut(window: number, kind: number, parts: readonly Rect[] | null): void {
    if (!parts) {
      shape.Mask(SET, kind, window, 0, 0, NO_BITMAP);
      return;
    }
    const rectangles = parts.slice(0, MOST_PARTS).map((part) => [part.x, part.y, part.width, part.height] as const);
    shape.Rectangles(SET, kind, window, 0, 0, rectangles);
  }

  return {
    free(window) {
      const bounds = { x: 0, y: 0, width: 1, height: 1 };
      const holder = openHolder(x, bounds, true);
      const held: Held = { window, holder, bounds, order: 'top', catchers: new Set() };
      all.set(window, held);
      cut(holder, SEEN, []);
      client.MapWindow(holder, ignoreGone);
      client.ReparentWindow(window, holder, 0, 0, ignoreGone);
      void keep(held);
      return {
        place: (next) => place(held, next),
        shape: (parts) => cut(holder, SEEN, parts),
        press: (parts) => cut(holder, PRESSED, parts),
        order(next) {
          held.order = next;
          void putInOrder(held);
        },
        focus: () => client.SetInputFocus(window, TO_POINTER, ignoreGone),
        catchPointer(area, told) {
          const catcher = openCatcher(area);
          held.catchers.add(catcher);
          void putInOrder(held);
          const stop = x.on(({ name, keycode, x: left = 0, y: top = 0 }, at) => {
            const type = POINTER[name];
            if (at !== catcher || !type || (type !== 'move' && keycode !== MAIN_BUTTON)) return;
            told({ type, x: left, y: top });
          });
          return () => {
            stop();
            held.catchers.delete(catcher);
            client.DestroyWindow(catcher, ignoreGone);
          };
        },
      };
    },
  };
}
