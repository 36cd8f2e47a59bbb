import type { ChildOptions, ChildWindow } from '../shell.ts';
import { createEvents } from './events.ts';
import type { Page } from './page.ts';
import type { WindowPlace } from './window-place.ts';

/** A window that the page writes itself. The system gives it a frame and a place like any other window. */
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
    bounds: () => place.bounds,
    setBounds: (to) => done(place.move(to)),
    // only windows without a frame need the following
    setShape() {},
    shapeByPicture() {},
    takeMouse() {},
    onTop() {},
    above() {},
    show: (on) => done(on ? place.restore() : place.minimize()),
    focus: () => done(page.activate()),
    close: () => void page.destroy(),
    on: (event, listener) => (event === 'closed' ? closed.on(event, listener) : place.on(event, listener)),
  };
}
