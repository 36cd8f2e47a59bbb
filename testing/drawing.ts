import { setTimeout as pause } from 'node:timers/promises';
import { expect } from 'vitest';
import type { Caller } from './caller.ts';

/** Across the middle of a shared screen that they look at in its own view. */
export async function drawsAcross({ evaluate, shell }: Caller): Promise<void> {
  const { x, y, width, height } = await evaluate<DOMRect>(
    `document.querySelector('.share-viewport .shared-picture').getBoundingClientRect().toJSON()`,
  );
  const send = (type: string, part: number) =>
    shell.page().send('Input.dispatchMouseEvent', {
      type,
      x: x + width * part,
      y: y + height / 2,
      button: 'left',
      buttons: 1,
      clickCount: 1,
    } as never);
  await send('mousePressed', 0.2);
  for (let part = 0.25; part < 0.8; part += 0.05) await send('mouseMoved', part);
  await send('mouseReleased', 0.8);
}

/** A drawing stays for three seconds, in which a busy machine may not have looked: then the person draws again. */
export async function drawsUntil(draw: () => Promise<void>, look: () => Promise<boolean>): Promise<void> {
  await expect
    .poll(async () => {
      await draw();
      await pause(500);
      return look();
    })
    .toBe(true);
}
