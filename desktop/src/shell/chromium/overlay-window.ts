import type { FreeWindow, Order, PointerMove } from '../screen.ts';
import type { ChildOptions, ChildWindow, Off, Rect } from '../shell.ts';
import { createEvents } from './events.ts';
import type { OwnScreen } from './own-screen.ts';
import type { Page, Receivers } from './page.ts';

export type OverlayNeeds = {
  readonly page: Page;
  readonly screen: OwnScreen;
  readonly options: ChildOptions;
};

const NOWHERE: Rect = { x: 0, y: 0, width: 1, height: 1 };
/** The ground of a page that has not loaded its styles yet. The engine would paint it white. */
const GROUND = { r: 16, g: 23, b: 22, a: 1 };
/** The room that the engine's list of screens needs. */
const ROOM = { width: 640, height: 560 };
const MOUSE = { down: 'mousePressed', move: 'mouseMoved', up: 'mouseReleased' } as const;

/** A window that the page writes, and that the desktop places over the programs of the person. Only we move it. */
export function createOverlayWindow({ page, screen, options }: OverlayNeeds) {
  const events = createEvents<'move' | 'resize' | 'closed'>();
  let bounds: Rect = { ...NOWHERE, ...options.bounds };
  let shape: readonly Rect[] | null = [];
  let painted: readonly Rect[] | null = null;
  let isShown = true;
  let isTaken = false;
  let isAsking = false;
  let letMouseGo: Off | undefined;

  const freed = screen.newWindows?.take() ?? Promise.resolve(undefined);
  /** Runs once the window belongs to this program alone. */
  function use(run: (window: FreeWindow) => unknown): void {
    void freed.then((window) => window && !page.closed && run(window));
  }

  function cut(): void {
    use((window) => {
      const seen = shape && painted ? [...shape, ...painted] : shape;
      if (isAsking) window.shape(null);
      else window.shape(isShown ? seen && screen.toScreen(seen) : []);
      window.press(painted && shape && !isAsking ? screen.toScreen(shape) : null);
    });
  }

  function place(): void {
    use((window) => window.place(screen.toScreen(isAsking ? screen.onDisplay(withRoom(bounds)) : bounds)));
  }

  /** Makes room in the window for the engine's list of screens while the person chooses there. The page does not notice that. */
  async function choosing(on: boolean): Promise<void> {
    isAsking = on;
    place();
    cut();
    if (on) use((window) => window.focus());
    await freed;
  }

  function catchMouse(): void {
    use((window) => {
      letMouseGo?.();
      letMouseGo = isTaken && isShown ? window.catchPointer(screen.toScreen(bounds), press) : undefined;
    });
  }

  let isDown = false;
  function press({ type, x, y }: PointerMove): void {
    if (type !== 'move') isDown = type === 'down';
    const held = { button: isDown || type === 'up' ? 'left' : 'none', buttons: isDown ? 1 : 0 } as const;
    const place = { x: screen.toPage(x), y: screen.toPage(y) };
    const event = { type: MOUSE[type], ...place, ...held, clickCount: type === 'move' ? 0 : 1 };
    page.session.send('Input.dispatchMouseEvent', event).catch(() => {}); // closed meanwhile
  }

  const order = (place: Order) => use((window) => window.order(place));

  const color = { color: GROUND };
  page.session.send('Emulation.setDefaultBackgroundColorOverride', color).catch(() => {}); // closed already
  page.on('closed', () => {
    letMouseGo?.();
    events.emit('closed');
  });
  // a plain window would cover what the person works with
  void freed.then((window) => (window ? undefined : page.destroy()));
  place();

  const window: ChildWindow = {
    bounds: () => bounds,
    setBounds(next) {
      const before = bounds;
      bounds = next;
      if (next.width !== before.width || next.height !== before.height) events.emit('resize');
      else if (next.x !== before.x || next.y !== before.y) events.emit('move');
      else return;
      place();
      if (isTaken) catchMouse();
    },
    setShape(parts) {
      shape = parts;
      cut();
    },
    shapeByPicture() {
      painted ??= [];
      const ask = () => void page.send({ is: 'tell-painted' });
      page.on('document', ask);
      ask();
      cut();
    },
    takeMouse(on) {
      isTaken = on;
      catchMouse();
    },
    onTop(on) {
      if (on) order('top');
      else void screen.main().then((main) => main !== undefined && order({ under: main }));
    },
    above: (captureId) => order({ over: Number(captureId.split(':')[1]) }),
    show(on) {
      if (on === isShown) return;
      isShown = on;
      cut();
      if (isTaken) catchMouse();
    },
    focus: () => use((free) => free.focus()),
    close: () => void page.destroy(),
    on: events.on,
  };
  const receivers: Receivers = {
    painted({ parts }) {
      painted = parts;
      cut();
    },
  };
  return { window, receivers, choosing };
}

const withRoom = ({ x, y, width, height }: Rect): Rect => ({
  x,
  y,
  width: Math.max(width, ROOM.width),
  height: Math.max(height, ROOM.height),
});
