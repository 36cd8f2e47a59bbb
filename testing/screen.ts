/*
 * Drives a real X display for tests, in two ways: through the xdotool and xev programs, and
 * through an X connection of its own. A test can start another program and click in it, while
 * openScreen paints plain windows and reads the root window's points as one flat array. isWithin
 * turns an index in that array back into a place, so that it can serve countChanges as the filter
 * for two such readings. Programs and connections end with the test that opened them.
 */
import { execFile, spawn } from 'node:child_process';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import { expect, onTestFinished } from 'vitest';
import type { XClient } from 'x11';
import { ask, connectToX, ignoreGone } from '../desktop/src/shell/linux/x-connection.ts';
import type { Rect } from '../desktop/src/shell/shell.ts';

/** The display of a test with its window manager, its pointer and other programs. */

const run = promisify(execFile);

/**
 * Only a search that failed with BadWindow is tried again, without a limit. Any other failure
 * reaches the caller, including a search that finds nothing, for which xdotool exits with an
 * error.
 */
export async function xdotool(...args: string[]): Promise<string> {
  for (;;) {
    try {
      return (await run('xdotool', args)).stdout.trim();
    } catch (error) {
      // a search ends when one of the windows at which it looks closes meanwhile
      if (args[0] !== 'search' || !String(error).includes('BadWindow')) throw error;
    }
  }
}

export const SCREEN: Rect = { x: 0, y: 0, width: 1600, height: 1000 };
const PIXMAP = 2;
const [INPUT_OUTPUT, ALL_PLANES] = [1, 0xffffff];

export async function click(x: number, y: number): Promise<void> {
  await xdotool('mousemove', `${x}`, `${y}`);
  await xdotool('click', '1');
  // xdotool does not wait until the clicked program has dealt with the press, so this gives it a
  // moment.
  await pause(100);
}

/** Another program, which writes down what is pressed in it. */
export async function startOther(name: string) {
  const program = spawn('xev', ['-name', name, '-geometry', '700x500+200+150', '-event', 'button']);
  onTestFinished(() => void program.kill());
  let written = '';
  program.stdout.on('data', (data) => {
    written += data;
  });
  // Finding nothing counts as an empty string here, so the poll goes on until the window is
  // visible. The anchors keep out windows whose longer names contain this one.
  const find = () => xdotool('search', '--onlyvisible', '--name', `^${name}$`).catch(() => '');
  await expect.poll(find).not.toBe('');
  return {
    id: await find(),
    // Text with two presses splits into three pieces, hence one less.
    presses: () => written.split('ButtonPress event').length - 1,
    close: () => void program.kill(),
  };
}

type Image = { readonly data: Buffer };
type TestClient = XClient & {
  SendClientMessage(to: number, window: number, type: number, format: 32, data: readonly number[]): void;
  GetImage(
    format: number,
    from: number,
    x: number,
    y: number,
    width: number,
    height: number,
    planes: number,
    answer: (error: Error | null, image: Image) => boolean,
  ): void;
};

export async function openScreen() {
  const x = await connectToX();
  const [client, root] = [x.client as TestClient, x.root];
  onTestFinished(() => client.terminate());
  const numberOf = async (name: string) =>
    (await ask<number>((answer) => client.InternAtom(false, name, answer))) as number;
  return {
    /** A window of one colour, over those that are there. */
    paint({ x: left, y: top, width, height }: Rect, colour: number) {
      const id = client.AllocID();
      // With overrideRedirect the window manager leaves the window alone: it gets no frame and
      // stays exactly at the given place.
      const attributes = { overrideRedirect: 1, backgroundPixel: colour };
      client.CreateWindow(id, root, left, top, width, height, 0, 0, INPUT_OUTPUT, 0, attributes, ignoreGone);
      client.MapWindow(id, ignoreGone);
    },
    /** Lets a window fill the screen. */
    async fill(window: string) {
      const [type, state] = await Promise.all(['_NET_WM_STATE', '_NET_WM_STATE_FULLSCREEN'].map(numberOf));
      // The request goes to the root window, where the window manager listens for it. xdotool
      // gives window ids as text, hence the conversion.
      client.SendClientMessage(root, Number(window), type as number, 32, [1, state as number]);
    },
    /** Its points, row by row. */
    async read(): Promise<Uint32Array> {
      const { width, height } = SCREEN;
      const image = await ask<Image>((answer) =>
        client.GetImage(PIXMAP, root, 0, 0, width, height, ALL_PLANES, answer),
      );
      const { buffer, byteOffset } = Buffer.from(image?.data ?? []);
      // A Uint32Array must start at a multiple of four bytes, which a Buffer's offset need not be;
      // the slice copies the data to offset 0.
      return new Uint32Array(buffer.slice(byteOffset), 0, width * height);
    },
  };
}

/**
 * Index 1601 is x 1, y 1 on a screen 1600 wide. Right and bottom edges lie outside a part.
 */
export function isWithin(at: number, ...parts: readonly Rect[]): boolean {
  const [x, y] = [at % SCREEN.width, Math.floor(at / SCREEN.width)];
  return parts.some((part) => x >= part.x && x < part.x + part.width && y >= part.y && y < part.y + part.height);
}

/** How many of the points changed that count. */
export const countChanges = (before: Uint32Array, after: Uint32Array, counts = (_at: number) => true): number =>
  after.reduce((count, point, at) => (point !== before[at] && counts(at) ? count + 1 : count), 0);
