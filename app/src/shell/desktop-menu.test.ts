import { expect, test } from 'vitest';
import type { MenuCommand, RoomMenuState } from '../../../lib/menu-commands.ts';
import { connectDesktopMenu } from './desktop-menu.ts';

const STATE: RoomMenuState = {
  room: false,
  people: false,
  call: 'Start call',
  search: false,
  invite: false,
  agent: false,
  pinned: false,
  muted: false,
  textSize: 'standard',
  leaveLabel: 'Leave room…',
};

test('the menu hears of changes only, several at a time, and its commands reach what the page offers', () => {
  const sent: RoomMenuState[] = [];
  const waiting: (() => void)[] = [];
  const wait = () => waiting.splice(0).forEach((run) => void run());
  let state = STATE;
  let choose: (command: MenuCommand) => void = () => {};
  const chooseHuge = () => {
    state = { ...STATE, textSize: 'huge' };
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
  refresh();
  wait();
  expect(sent).toEqual([STATE]);

  choose('new-room');
  choose('text-size-huge');
  refresh();
  refresh();
  expect(waiting).toHaveLength(1);
  wait();
  expect(sent).toEqual([STATE, { ...STATE, textSize: 'huge' }]);
});
