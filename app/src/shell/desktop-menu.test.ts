/*
 * Runs connectDesktopMenu with a hand-driven timer: later only collects the callbacks, and wait
 * runs them. That shows how many sends were planned and which states reached the menu.
 */
import { expect, test } from 'vitest';
import { EMPTY_STATE, type MenuCommand, type RoomMenuState } from '../../../lib/menu-commands.ts';
import { connectDesktopMenu } from './desktop-menu.ts';

test('the menu hears of changes only, several at a time, and its commands reach what the page offers', () => {
  const sent: RoomMenuState[] = [];
  const waiting: (() => void)[] = [];
  const wait = () => waiting.splice(0).forEach((run) => void run());
  let state = EMPTY_STATE;
  let choose: (command: MenuCommand) => void = () => {};
  const chooseHuge = () => {
    state = { ...EMPTY_STATE, textSize: 'huge' };
  };
  const refresh = connectDesktopMenu({
    desktop: {
      onMenuCommand(listener) {
        choose = listener;
        return () => {};
      },
      setRoomMenuState: (next) => sent.push(next),
    },
    commands: new Map([['text-size-huge', chooseHuge]]),
    state: () => state,
    later: (run) => waiting.push(run),
  });
  wait();
  // The state is unchanged since the first send, so this one is dropped.
  refresh();
  wait();
  expect(sent).toEqual([EMPTY_STATE]);

  // Has no entry in commands and does nothing.
  choose('new-room');
  choose('text-size-huge');
  refresh();
  refresh();
  // Two calls of refresh planned a single send.
  expect(waiting).toHaveLength(1);
  wait();
  expect(sent).toEqual([EMPTY_STATE, { ...EMPTY_STATE, textSize: 'huge' }]);
});
