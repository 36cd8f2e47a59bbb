import { expect, test } from 'vitest';
import { once } from './once.ts';

test('a second caller gets the run that is under way, and a later caller starts a new one, also after a failure', async () => {
  const [owner, other] = [{}, {}];
  const runs: { resolve(value: number): void; reject(reason: Error): void }[] = [];
  const run = () => new Promise<number>((resolve, reject) => void runs.push({ resolve, reject }));
  const [first, second] = [once(owner, 'a', run), once(owner, 'a', run)];
  const apart = [once(owner, 'b', run), once(other, 'a', run)];
  expect(runs).toHaveLength(3);
  runs[0]?.reject(new Error('No network'));
  await expect(first).rejects.toThrow('No network');
  await expect(second).rejects.toThrow('No network');
  const again = once(owner, 'a', run);
  for (const [index, each] of runs.entries()) each.resolve(index);
  expect(await Promise.all([...apart, again])).toEqual([1, 2, 3]);
});
