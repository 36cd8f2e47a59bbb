import { expect, test, vi } from 'vitest';
import { createLife } from '../../../lib/flow/life.ts';
import { stayAwake } from './stay-awake.ts';

test('the computer stays awake until the call ends, also after the window was hidden', async () => {
  const request = vi.spyOn(navigator.wakeLock, 'request');
  const locks = () => Promise.all(request.mock.results.map(({ value }) => value as Promise<WakeLockSentinel>));
  const life = createLife();
  stayAwake(life, window);
  await expect.poll(async () => (await locks()).map(({ released }) => released)).toEqual([false]);
  document.dispatchEvent(new Event('visibilitychange'));
  await expect.poll(async () => (await locks()).length).toBe(2);
  await life.close();
  expect((await locks()).map(({ released }) => released)).toEqual([true, true]);
  document.dispatchEvent(new Event('visibilitychange'));
  expect(request).toHaveBeenCalledTimes(2);
});
