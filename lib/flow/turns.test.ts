import { expect, test } from 'vitest';
import { createTurns } from './turns.ts';

test('work begins when all earlier work has ended, also after a failure, and each caller gets its own outcome', async () => {
  const inTurn = createTurns();
  const steps: string[] = [];
  let end = (_error?: Error) => {};
  const work = (name: string) => () =>
    new Promise<string>((resolve, reject) => {
      steps.push(name);
      end = (error) => (error ? reject(error) : resolve(name));
    });
  const first = inTurn(work('first'));
  const second = inTurn(work('second'));
  const third = inTurn(() => {
    steps.push('third');
    throw new Error('The disk is full');
  });
  const fourth = inTurn(() => steps.push('fourth'));
  // work never runs inside the call that hands it in
  expect(steps).toEqual([]);

  await expect.poll(() => steps).toEqual(['first']);
  end(new Error('No network'));
  await expect(first).rejects.toThrow('No network');
  await expect.poll(() => steps).toEqual(['first', 'second']);
  end();
  expect(await second).toBe('second');
  await expect(third).rejects.toThrow('The disk is full');
  expect(await fourth).toBe(4);
});

test('work that is handed in from within a turn waits for the end of that turn', async () => {
  const inTurn = createTurns();
  const steps: string[] = [];
  let inner: Promise<unknown> | undefined;
  await inTurn(async () => {
    inner = inTurn(() => steps.push('inner'));
    await Promise.resolve();
    steps.push('outer');
  });
  await inner;
  expect(steps).toEqual(['outer', 'inner']);
});
