import { expect, test } from 'vitest';
import { heightByKey, readSplit } from './split.ts';

test.each([
  [null, { visible: true, height: 16 }],
  [
    { visible: false, height: 60 },
    { visible: false, height: 44 },
  ],
  [
    { visible: 'no', height: '30' },
    { visible: true, height: 16 },
  ],
  [{ height: 3.4 }, { visible: true, height: 10 }],
])('of %j the chat below a board becomes %j', (kept, split) => {
  expect(readSplit(kept)).toEqual(split);
});

test('keys move the line between board and chat, and no further than it goes', () => {
  const heights = ['ArrowUp', 'ArrowDown', 'Home', 'End', 'a'].map((key) => heightByKey(key, 42));
  expect(heights).toEqual([44, 38, 10, 44, null]);
});
