import { isFiniteNumber } from '../../../lib/check.ts';
import type { AreaCheck, Rect, ShareAreaMode } from '../../../lib/desktop-bridge.ts';
import type { ChildWindow, Display, MainWindow, Off, Point, Shell } from '../shell/shell.ts';
import { areaRect, areaShape } from './area-geometry.ts';
import { type ChosenSource, clampBox } from './box-geometry.ts';
import { displayNearest, displayUnder } from './displays.ts';
import { pointerPlace } from './pointer-place.ts';
import type { ShareArea } from './share-tools.ts';

export type ShareAreaNeeds = {
  readonly shell: Pick<Shell, 'displays' | 'onDisplays' | 'cursor'>;
  /** The window of the call. */
  owner(): MainWindow | undefined;
  send(channel: 'desktop:area-state' | 'desktop:area-check', value: unknown): void;
};

const SMALLEST = { width: 460, height: 200 };
const USUAL = { width: 900, height: 600 };

const clampFrame = (frame: Rect): Rect => clampBox(frame, SMALLEST);

/**
 * The window by which the person shares a part of their screen. As a `frame` it lies over the real screen and shows what is
 * shared; where no program may place its windows, it has a picture of the screen, and the page knows the area.
 */
export function createShareArea(mode: ShareAreaMode, { shell, owner, send }: ShareAreaNeeds): ShareArea {
  const isFrame = mode === 'frame';
  let window: ChildWindow | null = null;
  let displays: readonly Display[] = [];
  /** The display on which the person shares an area, as it was when they chose it. */
  let shared: Display | null = null;
  let refusal: AreaCheck['refusal'] = null;
  let isArmed = false;
  let offset: Promise<Point> | null = null;
  let stopWatching: Off | undefined;
  let stopRaising: Off | undefined;

  function state(): Rect | null {
    const now = displays.find(({ id }) => id === shared?.id);
    if (!window || !shared || !now || JSON.stringify(now.bounds) !== JSON.stringify(shared.bounds)) return null;
    return areaRect(window.bounds(), now.bounds);
  }

  /** The display on which the frame lies with all that it shares. */
  function displayBelow(): Display | null {
    const display = isFrame && window ? displayUnder(window.bounds(), displays) : undefined;
    return display && areaRect((window as ChildWindow).bounds(), display.bounds) ? display : null;
  }

  const check = (): AreaCheck => ({ fits: displayBelow() !== null, refusal });

  function report(): void {
    send('desktop:area-state', state());
    send('desktop:area-check', check());
  }

  async function look(): Promise<void> {
    displays = await shell.displays();
    report();
  }

  function forget(): void {
    for (const stop of [stopWatching, stopRaising]) stop?.();
    stopWatching = undefined;
    stopRaising = undefined;
    window = null;
    shared = null;
    refusal = null;
    offset = null;
    isArmed = false;
  }

  function close(): void {
    const open = window;
    forget();
    open?.close();
  }

  async function place(frame: ChildWindow): Promise<void> {
    const [cursor] = await Promise.all([shell.cursor(), look()]);
    const area = displayNearest(cursor, displays)?.workArea;
    if (area) {
      const [width, height] = [Math.min(USUAL.width, area.width), Math.min(USUAL.height, area.height)];
      const [x, y] = [area.x + (area.width - width) / 2, area.y + (area.height - height) / 2];
      frame.setBounds(clampFrame({ x, y, width, height }));
    }
    frame.setShape(areaShape(frame.bounds()));
    frame.shapeByPicture();
  }

  function refuse(why: AreaCheck['refusal']): false {
    refusal = why;
    shared = null;
    report();
    return false;
  }

  async function captured({ id, displayId }: ChosenSource): Promise<boolean> {
    const [asking, wasArmed] = [window, isArmed];
    isArmed = false;
    if (!asking || !wasArmed) return false;
    if (!isFrame) return /^(screen|window):/.test(id);
    refusal = null;
    await look();
    if (window !== asking) return false;
    const below = displayBelow();
    const isKnown = displayId !== undefined || displays.length === 1;
    if (id.startsWith('screen:') && !isKnown) return refuse('source');
    // with any other choice, the frame would lie over another area than the one that members see
    if (!below || !id.startsWith('screen:') || (displayId ?? below.id) !== below.id) return refuse('placement');
    shared = below;
    report();
    return true;
  }

  /** Shows the call's window over the frame until the person turns to another window. */
  function showOwner(): void {
    const main = owner();
    if (!main) return;
    void main.show();
    const frame = window;
    if (!isFrame || !frame) return;
    stopRaising?.();
    frame.onTop(false);
    stopRaising = main.on('blur', () => {
      stopRaising?.();
      stopRaising = undefined;
      frame.onTop(true);
    });
  }

  async function move(frame: ChildWindow, to = shell.cursor()): Promise<void> {
    const holding = offset;
    const [held, cursor] = await Promise.all([holding, to]);
    if (!held || offset !== holding) return;
    frame.setBounds(clampFrame({ ...frame.bounds(), x: cursor.x - held.x, y: cursor.y - held.y }));
  }

  /** Ends a movement. The last step counts, too, when the person lets go right after it. */
  async function release(frame: ChildWindow, value: unknown): Promise<void> {
    const holding = offset;
    await move(frame, pointerPlace(value, shell));
    if (offset === holding) offset = null;
  }

  function change(frame: ChildWindow, value: unknown): void {
    const next = { ...frame.bounds(), ...(Object(value) as Partial<Rect>) };
    const { x, y, width, height } = next;
    if ([x, y, width, height].every(isFiniteNumber)) frame.setBounds(clampFrame({ x, y, width, height }));
  }

  const frameActs: Readonly<Record<string, (frame: ChildWindow, value: unknown) => void>> = {
    drawing: (frame, value) => typeof value === 'boolean' && frame.takeMouse(value),
    'move-start'(frame, pressed) {
      const { x, y } = frame.bounds();
      offset = pointerPlace(pressed, shell).then((cursor) => ({ x: cursor.x - x, y: cursor.y - y }));
      frame.focus();
    },
    move: (frame) => void move(frame),
    'move-end': (frame, letGo) => void release(frame, letGo),
    bounds: change,
    resize: change,
  };

  return {
    get open() {
      return window !== null;
    },
    state,
    check,
    arm(on) {
      isArmed = on;
    },
    captured,
    attach(next) {
      close();
      window = next;
      next.on('closed', () => {
        if (window !== next) return;
        forget();
        report();
      });
      if (!isFrame) return;
      next.on('move', report);
      next.on('resize', () => {
        next.setShape(areaShape(next.bounds()));
        report();
      });
      stopWatching = shell.onDisplays(() => void look());
      void place(next);
    },
    action(action, value) {
      if (!window || typeof action !== 'string') return;
      if (action === 'close') close();
      else if (action === 'owner') showOwner();
      else if (isFrame && Object.hasOwn(frameActs, action)) frameActs[action]?.(window, value);
    },
    close,
  };
}
