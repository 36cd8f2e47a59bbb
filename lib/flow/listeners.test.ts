import { expect, test, vi } from 'vitest';
import { createListeners } from './listeners.ts';

test('everybody hears the news, whoever fails, and nobody who has just left', () => {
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
