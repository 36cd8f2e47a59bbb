import { setTimeout as pause } from 'node:timers/promises';
import { createTurns } from '../../../../lib/flow/turns.ts';
import type { FreeWindow, NewWindows } from '../screen.ts';
import { ask, ignoreGone, type XConnection } from './x-connection.ts';
import { openHolder, readProperty, windowsOf } from './x-windows.ts';

export type NewWindowNeeds = {
  readonly x: XConnection;
  /** Takes a window from the window manager. */
  free(window: number): FreeWindow;
};

/** A new window names its role within this time. */
const SAYS_ROLE_WITHIN_MS = 15;
/** A pop-up that the program has not claimed by then is shown like any other window. */
const HELD_MS = 3000;
/** The program may claim a window before the server tells of it, so it waits so long for one. */
const MADE_WITHIN_MS = 1000;
const LOOK_EVERY_MS = 2;
const SHOWN_WITHIN_MS = 300;
const UNMAPPED = 0;

/**
 * The engine makes a window some 30 ms before it shows it, and just before it tells that a page has opened one. Until it is
 * known what a pop-up is for, it lies in a window that is not shown: otherwise a white one flashes.
 */
export async function holdNewWindows({ x, free }: NewWindowNeeds, process: number): Promise<NewWindows> {
  const { client, root } = x;
  // the engine has more than one connection to the server
  const own = await windowsOf(x, process);
  const unseen = openHolder(x, { x: 0, y: 0, width: 1, height: 1 }, false);
  const held = new Set<number>();
  /** The claims, one after the other: windows come in the order in which the page has opened them. */
  const inOrder = createTurns();

  async function isPopUp(window: number): Promise<boolean> {
    for (const latest = Date.now() + SAYS_ROLE_WITHIN_MS; Date.now() < latest; await pause(LOOK_EVERY_MS)) {
      const role = await readProperty(x, window, 'WM_WINDOW_ROLE');
      if (role?.length) return role.toString() === 'pop-up';
    }
    return false;
  }

  async function hold(window: number): Promise<void> {
    if (!(await isPopUp(window))) return;
    client.ReparentWindow(window, unseen, 0, 0, ignoreGone);
    held.add(window);
    await pause(HELD_MS);
    await show(window);
  }

  async function show(window: number | undefined): Promise<void> {
    if (window === undefined || !held.delete(window)) return;
    const place = await ask<{ readonly xPos: number; readonly yPos: number }>((answer) =>
      client.GetGeometry(window, answer),
    );
    if (!place) return;
    client.ReparentWindow(window, root, place.xPos, place.yPos, ignoreGone);
    await pause(SHOWN_WITHIN_MS);
    const now = await ask<{ readonly mapState: number }>((answer) => client.GetWindowAttributes(window, answer));
    // the engine has asked to show the window while that could not be done
    if (now?.mapState === UNMAPPED) client.MapWindow(window, ignoreGone);
  }

  async function next(): Promise<number | undefined> {
    for (const latest = Date.now() + MADE_WITHIN_MS; Date.now() < latest; await pause(LOOK_EVERY_MS)) {
      const [first] = held;
      if (first !== undefined) return first;
    }
    return undefined;
  }

  const inTurn = <T>(use: (window: number | undefined) => T | Promise<T>): Promise<T> =>
    inOrder(() => next().then(use));

  x.on(({ name, parent, overrideRedirect }, window) => {
    if (name === 'DestroyNotify') held.delete(window);
    // menus and hints are the engine's own business
    if (name !== 'CreateNotify' || parent !== root || overrideRedirect) return;
    if (own.some((each) => x.isSameProgram(window, each))) void hold(window);
  });

  return {
    take: () =>
      inTurn((window) => {
        if (window === undefined) return undefined;
        held.delete(window);
        return free(window);
      }),
    letGo: () => void inTurn((window) => void show(window)),
  };
}
