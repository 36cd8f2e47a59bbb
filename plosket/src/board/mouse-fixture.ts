import { expect } from 'vitest';
import { page } from 'vitest/browser';
import { engine } from '../../../testing/engine.ts';

export type Point = { readonly x: number; readonly y: number };

/** The frame of the tests follows a little later, when many of them run. */
export async function resize(width: number, height: number): Promise<void> {
  await page.viewport(width, height);
  await expect.poll(() => [window.innerWidth, window.innerHeight]).toEqual([width, height]);
}

export function middleOf(element: Element): Point {
  const { x, y, width, height } = element.getBoundingClientRect();
  return { x: x + width / 2, y: y + height / 2 };
}

/** The engine counts from the corner of the outermost window, in which the test's page is a frame. */
export function inWindow({ x, y }: Point, from: Window = window): Point {
  const around = from.frameElement;
  if (!around) return { x, y };
  const { left, top, width } = around.getBoundingClientRect();
  const scale = width / around.clientWidth;
  return inWindow({ x: left + x * scale, y: top + y * scale }, from.parent);
}

export const mouse = (type: 'mousePressed' | 'mouseMoved' | 'mouseReleased', at: Point, from?: Window) =>
  engine.send('Input.dispatchMouseEvent', {
    type,
    ...inWindow(at, from),
    button: 'left',
    buttons: type === 'mouseReleased' ? 0 : 1,
    clickCount: 1,
  });

/** Moves a pressed mouse, with a drawing for each step. */
export async function dragMouse(from: Point, to: Point, steps = 10, window?: Window): Promise<void> {
  await mouse('mousePressed', from, window);
  for (let step = 1; step <= steps; step++) {
    const part = step / steps;
    await mouse('mouseMoved', { x: from.x + (to.x - from.x) * part, y: from.y + (to.y - from.y) * part }, window);
    await new Promise(requestAnimationFrame);
  }
}
