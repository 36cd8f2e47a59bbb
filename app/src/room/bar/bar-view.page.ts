import { createRef } from 'preact';
import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import '../../../../testing/page-styles.ts';
import '../../../../web/styles/room.css';
import type { RoomNotifications } from '../../notifications/room-notifications.ts';
import { drawRoomBar, type RoomBarActions } from './bar-view.tsx';

const { documentElement: root, body } = document;
afterEach(() => root.removeAttribute('style'));

const nothing = () => {};
const NO_CALL = {
  isPossible: true,
  action: 'start',
  isStarting: false,
  press: nothing,
  toggleScreenShare: nothing,
} as const;

function drawBar(width: number, call: NonNullable<RoomBarActions['inRoom']>['call'] = NO_CALL): void {
  const bar = document.createElement('section');
  bar.className = 'room-bar';
  bar.style.width = `${width}px`;
  body.replaceChildren(bar);
  const inRoom = {
    newTask: nothing,
    board: { isOpen: false, toggle: nothing },
    call,
    callViews: createRef<HTMLDivElement>(),
    notifications: {} as RoomNotifications,
    search: nothing,
    details: nothing,
    invite: nothing,
    pin: nothing,
    addToProject: nothing,
    keyOf: () => undefined,
    leaveRoom: nothing,
    leaveLabel: 'Leave room…' as const,
    endRoom: null,
    addAgent: () => null,
    isPinned: () => false,
  };
  drawRoomBar(
    bar,
    { title: 'The neighbours of Winter Street', logo: null, roomId: null, who: '3 here', ends: null },
    { leave: nothing, inRoom },
  );
}

test.each([
  ['100%', 560, false],
  ['150%', 520, true],
  ['100%', 400, true],
])(
  'with text at %s, a bar of %i px keeps the room’s name, and its menu has what does not fit',
  async (text, width, isInMenu) => {
    root.style.fontSize = text;
    drawBar(width);
    const title = page.getByRole('heading').element();
    expect(title.clientWidth).toBeGreaterThan(8 * Number.parseFloat(getComputedStyle(root).fontSize));
    await page.getByRole('button', { name: 'More' }).click();
    expect(page.getByRole('menuitem', { name: 'Search in room' }).query() !== null).toBe(isInMenu);
  },
);

test('a double click joins a call, and does not leave it at once', async () => {
  const press = vi.fn();
  drawBar(560, { ...NO_CALL, press });
  await page.getByRole('button', { name: 'Start call' }).dblClick();
  expect(press).toHaveBeenCalledOnce();
});
