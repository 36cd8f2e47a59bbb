import type { ChildOptions, ChildWindow } from '../shell.ts';
import { createEvents } from './events.ts';
import type { Page } from './page.ts';
import type { WindowPlace } from './window-place.ts';

/**
 * A window that the page writes itself. The engine gives it a frame and a place like any other window. Shapes, staying
 * on top and letting the mouse through need the window system, which nobody speaks to yet.
 */
export function createChildWindow(page: Page, place: WindowPlace, { bounds = {} }: ChildOptions): ChildWindow {
  const closed = createEvents<'closed'>();
  page.on('closed', () => closed.emit('closed'));

  const done = (change: Promise<void>) => {
    change.catch((error: unknown) => {
      if (!page.closed) throw error;
    });
  };
  done(place.move(bounds));

  return {
    captureId: '',
    bounds: () => place.bounds,
    setBounds: (to) => done(place.move(to)),
    setShape() {},
    takeMouse() {},
    onTop() {},
    above: () => false,
    show: (on) => done(on ? place.restore() : place.minimize()),
    close: () => void page.destroy(),
    on: (event, listener) => (event === 'closed' ? closed.on(event, listener) : place.on(event, listener)),
  };
}
