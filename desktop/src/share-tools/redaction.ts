import { isFiniteNumber } from '../../../lib/check.ts';
import { clamp } from '../../../lib/clamp.ts';
import type { CaptureSource, RedactionState } from '../../../lib/desktop-bridge.ts';
import { type Clock, every } from '../../../lib/flow/clock.ts';
import type { ChildWindow, Display, Off, Point, Rect, Shell } from '../shell/shell.ts';
import {
  boxShape,
  type ChosenSource,
  type Corner,
  captureOf,
  clampBox,
  isCorner,
  moveTo,
  onOneDisplay,
  placeBox,
  resizeFrom,
} from './box-geometry.ts';
import { createDisplaySettle } from './display-settle.ts';
import { displayNearest, displayUnder } from './displays.ts';
import { pointerPlace } from './pointer-place.ts';
import type { Redaction } from './share-tools.ts';

export type RedactionNeeds = {
  readonly shell: Pick<Shell, 'openScreen' | 'displays' | 'onDisplays' | 'cursor'>;
  readonly clock: Clock;
  send(channel: 'desktop:redaction-state', state: RedactionState): void;
};

type Drag = { readonly cursor: Point; readonly bounds: Rect; readonly corner: Corner | null };
type Box = { readonly window: ChildWindow; on: boolean; isPlaced: boolean; drag: Promise<Drag> | null };

const ADDRESS = 'about:blank#quendle-redaction-box-';
const ID = /^[a-z0-9-]{1,40}$/;
/** The farthest that one press of an arrow key moves a box. */
const LONGEST_NUDGE = 50;
const LOOK_EVERY_MS = 500;

/** The id of the box for which the page opens this address. */
export function boxId(url: string): string | undefined {
  const id = url.startsWith(ADDRESS) ? url.slice(ADDRESS.length) : '';
  return ID.test(id) ? id : undefined;
}

/** The boxes that hide parts of a shared screen. The page draws them, and only the desktop process knows where they lie. */
export function createRedaction({ shell, clock, send }: RedactionNeeds): Redaction {
  const boxes = new Map<string, Box>();
  const settle = createDisplaySettle(clock, report);
  let displays: readonly Display[] = [];
  let capture: CaptureSource | null = null;
  let stopWatching: Off | undefined;

  const state = (): RedactionState => ({
    boxes: [...boxes].flatMap(([id, { window, on, isPlaced }]) =>
      isPlaced ? [{ id, on, bounds: window.bounds() }] : [],
    ),
    displays: displays.map(({ id, bounds, scaleFactor }) => ({ id, bounds, scaleFactor })),
    source: capture,
    settleUntil: settle.until,
  });

  function report(): void {
    send('desktop:redaction-state', state());
  }

  async function look(): Promise<void> {
    displays = await shell.displays();
  }

  /** The page covers the whole share at once, until it gets the boxes' new places. */
  async function displaysChanged(): Promise<void> {
    settle.changed();
    await look();
    report();
  }

  /**
   * On a busy computer, the engine gives the displays from before for a while after a change. By those, the page would cover a place beside
   * the box.
   */
  async function lookAgain(): Promise<void> {
    const before = JSON.stringify(displays);
    await look();
    if (JSON.stringify(displays) !== before) settle.changed();
  }

  function watch(): Off {
    const ends = [shell.onDisplays(() => void displaysChanged()), every(clock, LOOK_EVERY_MS, () => void lookAgain())];
    return () => {
      for (const end of ends) end();
    };
  }

  function attach(window: ChildWindow, id: string): void {
    if (boxes.has(id)) {
      window.close();
      return;
    }
    const box: Box = { window, on: true, isPlaced: false, drag: null };
    const count = boxes.size;
    boxes.set(id, box);
    stopWatching ??= watch();
    window.on('move', report);
    window.on('resize', () => {
      window.setShape(boxShape(window.bounds()));
      report();
    });
    window.on('closed', () => {
      if (boxes.get(id) === box) boxes.delete(id);
      if (boxes.size === 0) rest();
      report();
    });
    void place(box, count);
  }

  async function place(box: Box, count: number): Promise<void> {
    const { window } = box;
    const [cursor] = await Promise.all([shell.cursor(), look()]);
    const display = displayNearest(cursor, displays);
    box.isPlaced = true;
    // the page hears of the box in the same turn, so the screen below it is covered before the person relies on that
    if (display) window.setBounds(placeBox(display.workArea, count));
    window.setShape(boxShape(window.bounds()));
    report();
  }

  function rest(): void {
    stopWatching?.();
    stopWatching = undefined;
    settle.stop();
  }

  function closeAll(): void {
    for (const { window } of boxes.values()) window.close();
    boxes.clear();
    rest();
    report();
  }

  function put({ window }: Box, next: Rect, from: Rect | null): void {
    const display = displayUnder(from ?? next, displays);
    window.setBounds(display ? onOneDisplay(next, display.bounds, from !== null) : next);
  }

  function grab(box: Box, corner: Corner | null, value?: unknown): void {
    const bounds = box.window.bounds();
    box.drag = pointerPlace(value, shell).then((cursor) => ({ cursor, bounds, corner }));
    box.window.focus();
  }

  /** Moves a box after the system's own pointer. The page's pointer events lag behind while the window moves below them. */
  async function drag(box: Box, to = shell.cursor()): Promise<void> {
    const holding = box.drag;
    const [held, cursor] = await Promise.all([holding, to]);
    if (!held || box.drag !== holding) return;
    const { bounds, corner } = held;
    const [dx, dy] = [cursor.x - held.cursor.x, cursor.y - held.cursor.y];
    if (corner) put(box, resizeFrom(corner, bounds, dx, dy), bounds);
    else put(box, moveTo(cursor, { x: held.cursor.x - bounds.x, y: held.cursor.y - bounds.y }, bounds), null);
  }

  /** Ends a movement. The last step counts, too, when the person lets go right after it. */
  async function release(box: Box, value: unknown): Promise<void> {
    const holding = box.drag;
    await drag(box, pointerPlace(value, shell));
    if (box.drag === holding) box.drag = null;
  }

  function nudge(box: Box, value: unknown): void {
    const { dx, dy, corner } = Object(value) as Readonly<Record<string, unknown>>;
    if (!isFiniteNumber(dx) || !isFiniteNumber(dy) || (corner !== undefined && !isCorner(corner))) return;
    const [right, down] = [dx, dy].map((step) => clamp(step, -LONGEST_NUDGE, LONGEST_NUDGE)) as [number, number];
    const bounds = box.window.bounds();
    if (corner) put(box, resizeFrom(corner, bounds, right, down), bounds);
    else put(box, clampBox({ ...bounds, x: bounds.x + right, y: bounds.y + down }), null);
  }

  function turn(box: Box, on: boolean): void {
    box.on = on;
    report();
  }

  const acts: Readonly<Record<string, (box: Box, value: unknown) => void>> = {
    close: ({ window }) => window.close(),
    toggle: (box, value) => turn(box, typeof value === 'boolean' ? value : !box.on),
    'move-start': (box, pressed) => grab(box, null, pressed),
    'resize-start': (box, corner) => isCorner(corner) && grab(box, corner),
    drag: (box) => void drag(box),
    'drag-end': (box, letGo) => void release(box, letGo),
    nudge,
  };

  return {
    begin() {
      capture = null;
      report();
    },
    async state() {
      // the page asks before it opens the first window
      await Promise.all([shell.openScreen(), look()]);
      return state();
    },
    get capture() {
      return capture;
    },
    async captured(source: ChosenSource) {
      await look();
      capture = captureOf(source, displays);
      report();
    },
    attach,
    action(id, action, value) {
      if (action === 'close-all') closeAll();
      else if (action === 'all' && typeof value === 'boolean') {
        for (const box of boxes.values()) box.on = value;
        report();
      } else {
        const box = boxes.get(id ?? '');
        if (box && Object.hasOwn(acts, action)) acts[action]?.(box, value);
      }
    },
    closeAll,
  };
}
