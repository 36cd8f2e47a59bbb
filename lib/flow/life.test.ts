import { expect, test, vi } from 'vitest';
import { createLife } from './life.ts';

test('everything registered ends once, last registered first, even when one part fails or takes time', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const life = createLife();
  const ended: string[] = [];
  let goodbyeIsHeard = () => {};
  life.onClose(() => ended.push('connection'));
  life.onClose(
    () =>
      new Promise<void>((resolve) => {
        ended.push('goodbye');
        goodbyeIsHeard = resolve;
      }),
  );
  life.onClose(() => Promise.reject(new Error('the storage is full')));
  life.onClose(() => {
    throw new Error('already gone');
  });
  life.onClose(() => ended.push('drawing'));
  life.signal.addEventListener('abort', () => ended.push('aborted'));
  expect(life.current()).toBe(true);

  const closed = life.close();
  expect(life.current()).toBe(false);
  // a caller that draws next finds the place empty
  expect(ended).toEqual(['aborted', 'drawing']);
  await expect.poll(() => ended).toContain('goodbye');
  expect(ended).not.toContain('connection');
  goodbyeIsHeard();
  await Promise.all([closed, life.close()]);
  expect(ended).toEqual(['aborted', 'drawing', 'goodbye', 'connection']);
  expect(warn).toHaveBeenCalledTimes(2);
});

test('what registers with a closed life ends at once', () => {
  const life = createLife();
  void life.close();
  const undo = vi.fn();
  life.onClose(undo);
  expect(undo).toHaveBeenCalledOnce();
});
