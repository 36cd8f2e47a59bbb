import { clamp } from '../../../../lib/clamp.ts';
import type { NewWindows, Screen } from '../screen.ts';
import type { Display, Rect, Shell, System } from '../shell.ts';

/** The screen in the units of the program, in which the engine and its pages reckon as well. */
export type OwnScreen = Pick<Shell, 'cursor' | 'hasScreen' | 'openScreen' | 'displayOf' | 'captureIds' | 'follow'> & {
  /** Hears at once of displays that come or go, on systems that tell. */
  onOutputs: Screen['onOutputs'];
  readonly newWindows: NewWindows | undefined;
  /** Closes with the engine, because the next one may get the same numbers for its windows. */
  close(): void;
  /** The program's main window, by the system's number. */
  main(): Promise<number | undefined>;
  /** The bounds in real pixels. */
  toScreen(bounds: Rect): Rect;
  toScreen(bounds: readonly Rect[]): readonly Rect[];
  /** The bounds moved onto a display, with all of them on it if they fit. */
  onDisplay(bounds: Rect): Rect;
  /** A length in real pixels, in the page's units. */
  toPage(length: number): number;
};

export type OwnScreenNeeds = {
  /** Null when the windows are not shown on a screen. */
  readonly system: System['screen'] | null;
  displays(): Promise<readonly Display[]>;
  /** The engine's process. */
  engine(): Promise<number | undefined>;
};

const WINDOW = /^window:(\d+):\d+$/;

export function createOwnScreen({ system, displays, engine }: OwnScreenNeeds): OwnScreen {
  let opening: Promise<Screen> | undefined;
  let newWindows: NewWindows | undefined;
  /** X knows one scale for all displays. */
  let scale = 1;
  let known: readonly Display[] = [];

  async function readScale(): Promise<readonly Display[]> {
    known = await displays();
    scale = known[0]?.scaleFactor ?? 1;
    return known;
  }

  async function open(): Promise<Screen> {
    if (!system) throw new Error('No window can be placed over others here');
    const screen = await system.open();
    const [process] = await Promise.all([engine(), readScale()]);
    screen.onOutputs(() => void readScale());
    if (process !== undefined) newWindows = await screen.holdNew(process);
    return screen;
  }

  function opened(): Promise<Screen> {
    opening ??= open().catch((error: unknown) => {
      opening = undefined;
      throw error;
    });
    return opening;
  }

  const toPage = (length: number) => Math.round(length / scale);
  const inPage = ({ x, y, width, height }: Rect): Rect => ({
    x: toPage(x),
    y: toPage(y),
    width: toPage(width),
    height: toPage(height),
  });
  const onScreen = ({ x, y, width, height }: Rect): Rect => {
    const [left, top] = [Math.round(x * scale), Math.round(y * scale)];
    return {
      x: left,
      y: top,
      width: Math.round((x + width) * scale) - left,
      height: Math.round((y + height) * scale) - top,
    };
  };

  /** Runs `start` once there is a screen, unless it was ended before. */
  function once(start: (screen: Screen) => () => void): () => void {
    let stop: (() => void) | undefined;
    let isOver = false;
    void opening?.then((screen) => {
      if (!isOver) stop = start(screen);
    });
    return () => {
      isOver = true;
      stop?.();
    };
  }

  async function ownWindows(): Promise<readonly number[]> {
    const process = (await system?.isThere()) && (await engine());
    return process ? (await opened()).windowsOf(process) : [];
  }

  return {
    hasScreen: async () => (await system?.isThere()) ?? false,
    openScreen: async () => void (await opened()),
    async cursor() {
      const { x, y } = await (await opened()).pointer();
      return { x: toPage(x), y: toPage(y) };
    },
    async displayOf(captureId) {
      const [all, outputs] = await Promise.all([readScale(), opened().then((screen) => screen.outputs())]);
      const output = outputs.find((each) => each.captureId === captureId);
      if (!output) return undefined;
      const { x, y } = inPage(output.bounds);
      return all.find(({ bounds }) => bounds.x === x && bounds.y === y);
    },
    captureIds: async () => (await ownWindows()).map((window) => `window:${window}:0`),
    async main() {
      const [first] = (await ownWindows()).toSorted((one, other) => one - other);
      return first;
    },
    follow(captureId, report) {
      const window = Number(WINDOW.exec(captureId)?.[1] ?? 0);
      if (window) return once((screen) => screen.follow(window, (bounds) => report(bounds && inPage(bounds))));
      report(null);
      return () => {};
    },
    close() {
      opening?.then((screen) => screen.close()).catch(() => {}); // the screen was never open
      opening = undefined;
      newWindows = undefined;
    },
    onOutputs: (changed) => once((screen) => screen.onOutputs(changed)),
    get newWindows() {
      return newWindows;
    },
    toScreen: ((bounds: Rect | readonly Rect[]) =>
      'x' in bounds ? onScreen(bounds) : bounds.map(onScreen)) as OwnScreen['toScreen'],
    onDisplay({ x, y, width, height }) {
      const holds = ({ bounds }: Display) =>
        x >= bounds.x && y >= bounds.y && x < bounds.x + bounds.width && y < bounds.y + bounds.height;
      const area = (known.find(holds) ?? known[0])?.workArea;
      if (!area) return { x, y, width, height };
      const left = clamp(x, area.x, area.x + area.width - width);
      return { x: left, y: clamp(y, area.y, area.y + area.height - height), width, height };
    },
    toPage,
  };
}
