import { expect, inject, onTestFinished, test } from 'vitest';
import { startCaller } from '../testing/caller.ts';
import { startStun } from '../testing/stun.ts';

test('on a phone one press leads from the call to the chat and back, upright and on its side', async () => {
  const stun = await startStun();
  onTestFinished(stun.close);
  const [ann, ben] = await Promise.all([1, 2].map(() => startCaller({ relay: inject('relay'), stun: stun.url })));
  onTestFinished(async () => {
    await Promise.all([ann?.close(), ben?.close()]);
  });
  if (!ann || !ben) throw new Error('Nobody came.');
  const turn = (width: number, height: number) =>
    ben.shell.page().send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 1, mobile: false });
  /** The share of the window that an element fills, in percent. */
  const partOf = (selector: string) =>
    ben.evaluate<number>(`(() => {
      const { width, height } = document.querySelector('${selector}').getBoundingClientRect();
      return Math.round((100 * width * height) / (innerWidth * innerHeight));
    })()`);

  await ann.startsRoom('Ann', 'Choir');
  await ben.joins(await ann.invites(), 'Ben');
  await ann.sees('2 here');
  await ann.clicks('Start call');
  await turn(390, 844);
  await ben.clicks('Join call');
  for (const each of [ann, ben]) await each.clicks('Camera');

  for (const [width, height, place] of [
    [390, 844, 'upright'],
    [844, 390, 'on its side'],
  ] as const) {
    await turn(width, height);
    await expect.poll(() => partOf('#room'), { message: place }).toBeGreaterThan(70);
    await ann.write(`Can you read this ${place}?`);
    await ben.clicks('Open chat, 1 unread');
    await ben.sees(`Can you read this ${place}?`);
    expect(await partOf('#chatViewport'), place).toBeGreaterThan(60);
    await ben.write(`Yes, ${place}`);
    await ann.sees(`Yes, ${place}`);
    await ben.clicks('Return');
    await expect.poll(() => partOf('#chatViewport'), { message: place }).toBe(0);
  }
});
