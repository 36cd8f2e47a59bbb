import { expect, test, vi } from 'vitest';
import { Overtaken, runAttempt } from './attempt.ts';

function createOwner() {
  const end = new AbortController();
  return { current: () => !end.signal.aborted, signal: end.signal, overtake: () => end.abort() };
}

test('overtaken work ends at once, silently, and closes what it opened, last first', async () => {
  const owner = createOwner();
  const closed: string[] = [];
  const after = vi.fn();
  const done = runAttempt(owner, async (attempt) => {
    attempt.opened(() => closed.push('pool'));
    attempt.opened(() => {
      closed.push('session');
      throw new Error('already closed');
    });
    await attempt.step(new Promise(() => {}));
    after();
  });
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  owner.overtake();
  expect(await done).toBeUndefined();
  expect(closed).toEqual(['session', 'pool']);
  expect(after).not.toHaveBeenCalled();
  expect(warn).toHaveBeenCalledOnce();
});

test('a result that comes after the owner has changed is not used, and an owner that is not current starts no work', async () => {
  let current = true;
  const work = vi.fn(async () => {
    current = false;
    return 'late';
  });
  const use = vi.fn();
  const run = () => runAttempt({ current: () => current }, async (attempt) => use(await attempt.step(work)));
  await run();
  await run();
  await runAttempt({ current: () => current }, (attempt) => attempt.step(Promise.reject(new Error('too late'))));
  expect(work).toHaveBeenCalledOnce();
  expect(use).not.toHaveBeenCalled();
});

test('a failed attempt closes what it opened and throws to its caller; a finished attempt leaves it open', async () => {
  const owner = createOwner();
  const close = vi.fn();
  const failing = runAttempt(owner, async (attempt) => {
    attempt.opened(close);
    await attempt.step(Promise.reject(new Error('no relay could be reached in time')));
  });
  await expect(failing).rejects.toThrow('no relay could be reached in time');
  expect(close).toHaveBeenCalledOnce();

  const finished = await runAttempt(owner, async (attempt) => {
    attempt.opened(close);
    return attempt.step(Promise.resolve('room'));
  });
  expect([finished, close.mock.calls.length]).toEqual(['room', 1]);
  await expect(runAttempt(owner, () => Promise.reject(new Overtaken()))).resolves.toBeUndefined();
});
