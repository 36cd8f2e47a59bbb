import type { Randr, Shape, XClient, XDisplay, XEvent } from 'x11';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { Off } from '../shell.ts';

/** The one connection to the X server. */
export type XConnection = {
  readonly client: XClient;
  readonly shape: Shape;
  readonly randr: Randr;
  readonly root: number;
  /** Whether one program has made both windows. */
  isSameProgram(one: number, other: number): boolean;
  /** Hears all events, each with the window that it is about. */
  on(listener: (event: XEvent, window: number) => void): Off;
  close(): void;
};

type Answer<T> = (error: Error | null, value: T) => boolean;

const SCREEN_CHANGE = 1;
const OF_CHILDREN = 0x80000;

export async function connectToX(): Promise<XConnection> {
  const { default: x11 } = await import('x11');
  const display = await new Promise<XDisplay>((resolve, reject) => {
    const connected = (error: Error | undefined, value: XDisplay) => (error ? reject(error) : resolve(value));
    // without a listener, a window that has just closed ends this process
    x11.createClient({ disableBigRequests: true, shm: false }, connected).on('error', () => {});
  });
  const { client, screen } = display;
  const root = screen[0]?.root ?? 0;
  const [shape, randr] = await Promise.all([
    new Promise<Shape>((resolve, reject) =>
      client.require('shape', (error, it) => (error ? reject(error) : resolve(it))),
    ),
    new Promise<Randr>((resolve, reject) =>
      client.require('randr', (error, it) => (error ? reject(error) : resolve(it))),
    ),
  ]);
  const events = createListeners<[event: XEvent, window: number]>('X');
  client.on('event', (event) => events.tell(event, event.wid1 ?? event.wid));
  client.ChangeWindowAttributes(root, { eventMask: OF_CHILDREN }, ignoreGone);
  randr.SelectInput(root, SCREEN_CHANGE);
  return {
    client,
    shape,
    randr,
    root,
    // the server gives each program a range of numbers
    isSameProgram: (one, other) => (one & ~display.resource_mask) === (other & ~display.resource_mask),
    on: events.add,
    close() {
      events.clear();
      client.terminate();
    },
  };
}

/** Null when the window is gone. */
export const ask = <T>(send: (answer: Answer<T>) => void): Promise<T | null> =>
  new Promise((resolve) =>
    send((error, value) => {
      resolve(error ? null : value);
      return true;
    }),
  );

/** Ignores the failure of a request for a window that has closed meanwhile. */
export const ignoreGone = (): boolean => true;
