import { createRef } from 'preact';
import { afterEach, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import '../../../../testing/page-styles.ts';
import '../../../../web/styles/room.css';
import type { RoomNotifications } from '../../notifications/room-notifications.ts';
import { drawRoomBar } from './bar-view.tsx';

const { documentElement: root, body } = document;
afterEach(() => root.removeAttribute('style'));

test.each([
  ['100%', 560, false],
  ['150%', 520, true],
  ['100%', 400, true],
])(
  'with text at %s, a bar of %i px keeps the room’s name, and its menu has what does not fit',
  async (text, width, isInMenu) => {
    const bar = document.createElement('section');
    bar.className = 'room-bar';
    bar.style.width = `${width}px`;
    body.replaceChildren(bar);
    root.style.fontSize = text;
    const nothing = () => {};
    const inRoom = {
      newTask: nothing,
      board: { isOpen: false, toggle: nothing },
      call: { action: 'start', isStarting: false, press: nothing, toggleScreenShare: nothing } as const,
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
    const title = page.getByRole('heading').element();
    expect(title.clientWidth).toBeGreaterThan(8 * Number.parseFloat(getComputedStyle(root).fontSize));
    await page.getByRole('button', { name: 'More' }).click();
    expect(page.getByRole('menuitem', { name: 'Search in room' }).query() !== null).toBe(isInMenu);
  },
);
