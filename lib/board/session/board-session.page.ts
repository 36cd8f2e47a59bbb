import { expect, test } from 'vitest';
import { systemClock } from '../../flow/clock.ts';
import { openPlosketDatabase } from '../store/open-database.ts';
import { openWriter } from './board-session.ts';

const name = (text: string) => ({ type: 'setName', name: text }) as const;

test('a window that takes the board closes it in the other one, and has all that was written there', async () => {
  const open = {
    boardId: crypto.randomUUID(),
    device: 'cd'.repeat(32),
    database: await openPlosketDatabase(),
    clock: systemClock,
    locks: navigator.locks,
  };
  const first = await openWriter(open);
  await first.dispatch(name('Tea'));
  const typed = first.dispatch(name('Milk')).then(
    () => 'Milk',
    () => 'Tea',
  );
  const second = await openWriter({ ...open, steal: true });
  await expect.poll(() => first.isClosed).toBe(true);
  expect(second.snapshot().name).toBe(await typed);
  await expect(first.dispatch(name('Lost'))).rejects.toThrow('fence');

  const next = openWriter({ ...open, signal: new AbortController().signal });
  await second.dispatch(name('Cake'));
  await second.close();
  expect((await next).snapshot().name).toBe('Cake');
  await (await next).close();
});
