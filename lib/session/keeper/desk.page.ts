import { expect, test } from 'vitest';
import { createDesk } from './desk.ts';

test('one window answers for a room, an open room before a watch, and a waiting window takes over', async () => {
  const sitting: string[] = [];
  const window = (name: string, isOpen: boolean) =>
    createDesk(navigator.locks, 'room', isOpen).take(() => {
      sitting.push(name);
      return () => void sitting.splice(sitting.indexOf(name), 1);
    });
  const becomes = async (...names: readonly string[]) => {
    await expect.poll(() => sitting).toEqual(names);
    // time in which no other window may take over
    await new Promise((resolve) => setTimeout(resolve, 50));
    expect(sitting).toEqual(names);
  };

  const leaveWatch = window('watch', false);
  await becomes('watch');
  const leaveOther = window('other watch', false);
  await becomes('watch');
  const leaveRoom = window('room', true);
  await becomes('room');
  const leaveSecond = window('second room', true);
  await becomes('room');
  leaveRoom();
  await becomes('second room');
  leaveOther();
  leaveSecond();
  await becomes('watch');
  leaveWatch();
  await becomes();
  expect(await navigator.locks.query()).toEqual({ held: [], pending: [] });
});
