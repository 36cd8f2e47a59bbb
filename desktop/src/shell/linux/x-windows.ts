import type { Rect } from '../shell.ts';
import { ask, ignoreGone, type XConnection } from './x-connection.ts';

/** Reads windows from the X server. The window manager puts most of them into frames of its own. */

const VIEWABLE = 2;
const INPUT_OUTPUT = 1;
/** With this event mask, the server tells what happens to the windows within. */
const OF_CHILDREN = 0x80000;
/** With this one, it also leaves their requests to this program, such as to be shown or resized. */
const FOR_CHILDREN = 0x100000;
const GROUND = 0x101716;
const ANY_TYPE = 0;

/**
 * A window for windows of the engine, of which the window manager knows nothing. It is not shown yet. With `decides`, what lies
 * within does nothing by itself.
 */
export function openHolder({ client, root }: XConnection, { x, y, width, height }: Rect, decides: boolean): number {
  const id = client.AllocID();
  const eventMask = decides ? OF_CHILDREN | FOR_CHILDREN : OF_CHILDREN;
  const attributes = { overrideRedirect: 1, eventMask, backgroundPixel: GROUND };
  client.CreateWindow(id, root, x, y, width, height, 0, 0, INPUT_OUTPUT, 0, attributes, ignoreGone);
  return id;
}

export async function readProperty({ client }: XConnection, window: number, name: string): Promise<Buffer | null> {
  const atom = await ask<number>((answer) => client.InternAtom(false, name, answer));
  if (atom === null) return null;
  const property = await ask<{ readonly data: Buffer }>((answer) =>
    client.GetProperty(0, window, atom, ANY_TYPE, 0, 1024, answer),
  );
  return property?.data ?? null;
}

/** The window manager's frame around a window, or the window itself when it has none. Null when it is gone. */
export async function frameOf({ client, root }: XConnection, window: number): Promise<number | null> {
  for (let frame = window; ; ) {
    const tree = await ask<{ readonly parent: number }>((answer) => client.QueryTree(frame, answer));
    if (!tree) return null;
    if (tree.parent === root || tree.parent === 0) return frame;
    frame = tree.parent;
  }
}

/** A window's place on the screen. Null while the person cannot see it: closed, minimised, or on another workspace. */
export async function readPlace(x: XConnection, window: number): Promise<Rect | null> {
  const { client, root } = x;
  const [attributes, size, place, isHidden] = await Promise.all([
    ask<{ readonly mapState: number }>((answer) => client.GetWindowAttributes(window, answer)),
    ask<{ readonly width: number; readonly height: number }>((answer) => client.GetGeometry(window, answer)),
    ask<{ readonly destX: number; readonly destY: number }>((answer) =>
      client.TranslateCoordinates(window, root, 0, 0, answer),
    ),
    isPutAway(x, window),
  ]);
  if (attributes?.mapState !== VIEWABLE || !size || !place || isHidden) return null;
  return { x: place.destX, y: place.destY, width: size.width, height: size.height };
}

/** Some desktops go on painting such windows, for their overviews. */
async function isPutAway(x: XConnection, window: number): Promise<boolean> {
  const [states, hidden, own, current] = await Promise.all([
    readProperty(x, window, '_NET_WM_STATE'),
    ask<number>((answer) => x.client.InternAtom(false, '_NET_WM_STATE_HIDDEN', answer)),
    readProperty(x, window, '_NET_WM_DESKTOP'),
    readProperty(x, x.root, '_NET_CURRENT_DESKTOP'),
  ]);
  const [workspace, shown] = [numbersIn(own)[0], numbersIn(current)[0]];
  const isElsewhere = workspace !== undefined && shown !== undefined && workspace !== shown;
  return numbersIn(states).includes(hidden ?? -1) || (isElsewhere && workspace !== ALL_WORKSPACES);
}

const ALL_WORKSPACES = 0xffffffff;

/** The windows that carry the number of the process, with or without a frame. */
export async function windowsOf(x: XConnection, process: number): Promise<readonly number[]> {
  const childrenOf = async (window: number) =>
    (await ask<{ readonly children: readonly number[] }>((answer) => x.client.QueryTree(window, answer)))?.children ??
    [];
  const outer = await childrenOf(x.root);
  const inner = await Promise.all(outer.map(childrenOf));
  const all = [...outer, ...inner.flat()];
  const owners = await Promise.all(all.map((window) => readProperty(x, window, '_NET_WM_PID')));
  return all.filter((_, index) => numbersIn(owners[index] ?? null)[0] === process);
}

const numbersIn = (data: Buffer | null): readonly number[] =>
  data ? Array.from({ length: Math.floor(data.length / 4) }, (_, index) => data.readUInt32LE(4 * index)) : [];
