import type { Protocol } from 'devtools-protocol';
import type { Rect } from '../shell.ts';
import type { Connection } from './connection.ts';
import { createEvents } from './events.ts';
import type { Page } from './page.ts';

type Size = { readonly width: number; readonly height: number };

const NOWHERE: Rect = { x: 0, y: 0, width: 0, height: 0 };

/** A size that the person is still dragging is left alone for this long. */
const DRAGGING_MS = 300;

/** Where a window stands on the screen. */
export class WindowPlace {
  /** While the window is maximised, minimised or fills the screen these stay what they were. */
  bounds: Rect;
  maximized = false;
  readonly #events = createEvents<'move' | 'resize'>();
  readonly on = this.#events.on;
  readonly #minimum: Size;
  #window: Promise<number> | undefined;
  #correction: NodeJS.Timeout | undefined;

  constructor(
    private readonly connection: Connection,
    private readonly page: Page,
    { bounds = {}, minimum = NOWHERE }: { readonly bounds?: Partial<Rect>; readonly minimum?: Size | undefined },
  ) {
    this.bounds = { ...NOWHERE, ...bounds };
    this.#minimum = minimum;
    page.on('closed', () => clearTimeout(this.#correction));
  }

  /** Asks the engine for the window's place, because it does not tell when a window moves. */
  async look(): Promise<void> {
    try {
      await this.#read();
    } catch (error) {
      if (!this.page.closed) throw error;
    }
  }

  async move({ x, y, width, height }: Partial<Rect>): Promise<void> {
    const bounds = Object.entries({ left: x, top: y, width, height }).filter(([, value]) => value !== undefined);
    if (bounds.length === 0) return;
    if ((await this.#read()) !== 'normal') await this.#change({ windowState: 'normal' });
    await this.#change(Object.fromEntries(bounds));
  }

  maximize = () => this.#change({ windowState: 'maximized' });
  minimize = () => this.#change({ windowState: 'minimized' });

  /** Takes a minimised window back onto the screen, in the size it had. */
  async restore(): Promise<void> {
    if ((await this.#read()) !== 'minimized') return;
    await this.#change({ windowState: this.maximized ? 'maximized' : 'normal' });
  }

  async #read(): Promise<Protocol.Browser.WindowState | undefined> {
    const { bounds } = await this.connection.browser.send('Browser.getWindowBounds', { windowId: await this.#id() });
    this.#take(bounds);
    return bounds.windowState;
  }

  async #change(bounds: Protocol.Browser.Bounds): Promise<void> {
    await this.connection.browser.send('Browser.setWindowBounds', { windowId: await this.#id(), bounds });
    await this.#read();
  }

  #id(): Promise<number> {
    this.#window ??= this.connection.browser
      .send('Browser.getWindowForTarget', { targetId: this.page.id })
      .then(({ windowId }) => windowId);
    return this.#window;
  }

  #take({ left = 0, top = 0, width = 0, height = 0, windowState }: Protocol.Browser.Bounds): void {
    if (windowState !== 'minimized') this.maximized = windowState === 'maximized';
    if (windowState !== 'normal') return;
    const before = this.bounds;
    this.bounds = { x: left, y: top, width, height };
    if (left !== before.x || top !== before.y) this.#events.emit('move');
    if (width !== before.width || height !== before.height) this.#events.emit('resize');
    clearTimeout(this.#correction);
    const { width: smallest, height: lowest } = this.#minimum;
    if (width >= smallest && height >= lowest) return;
    this.#correction = setTimeout(() => {
      const size = { width: Math.max(width, smallest), height: Math.max(height, lowest) };
      this.move(size).catch(() => {}); // closed meanwhile
    }, DRAGGING_MS);
  }
}
