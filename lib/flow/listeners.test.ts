import { expect, test, vi } from 'vitest';
import { createListeners, guardCalls } from './listeners.ts';

test('every listener gets the news, even after another one failed, but not a listener that has just left', () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {});
  const listeners = createListeners<[number]>();
  const heard: string[] = [];
  listeners.add((news) => {
    heard.push(`first ${news}`);
    stopSecond();
    listeners.add((later) => heard.push(`new ${later}`));
    throw new Error('of no interest to the others');
  });
  const stopSecond = listeners.add((news) => heard.push(`second ${news}`));
  listeners.add((news) => heard.push(`third ${news}`));

  listeners.tell(1);
  expect(heard).toEqual(['first 1', 'third 1']);
  expect([listeners.size, error.mock.calls.length]).toEqual([3, 1]);
  listeners.clear();
  listeners.tell(2);
  expect(heard).toHaveLength(2);
});

test('two callers may add the same function, and each can only remove its own', () => {
  const listeners = createListeners();
  const heard = vi.fn();
  const stop = listeners.add(heard);
  listeners.add(heard);
  stop();
  listeners.tell();
  expect(heard).toHaveBeenCalledOnce();
});

test('a listener that is called by name cannot fail the caller either', () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {});
  const closed = vi.fn((_epoch: number) => {
    throw new Error('the storage is full');
  });
  guardCalls({ closed }, 'room session').closed(3);
  expect(closed).toHaveBeenCalledWith(3);
  expect(error).toHaveBeenCalledWith('room session: a listener failed:', expect.any(Error));
});
