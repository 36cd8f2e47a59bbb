import { createRef, h } from 'preact';
import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import '../../../../testing/page-styles.ts';
import '../../../../web/styles/endings.css';
import '../../../../web/styles/room.css';
import type { RoomNotifications } from '../../notifications/room-notifications.ts';
import { drawRoomBar, type RoomBar, type RoomBarActions } from './bar-view.tsx';

const { documentElement: root, body } = document;
afterEach(() => root.removeAttribute('style'));

const nothing = () => {};
type Shown = Pick<RoomBar, 'ends'> & Pick<NonNullable<RoomBarActions['inRoom']>, 'call'>;

const NO_CALL = {
  isPossible: true,
  action: 'start',
  isStarting: false,
  press: nothing,
  toggleScreenShare: nothing,
} as const;

function drawBar(width: number, { call = NO_CALL, ends = null }: Partial<Shown> = {}): void {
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
    endRoom: () => null,
    addAgent: () => null,
    isPinned: () => false,
  };
  drawRoomBar(
    bar,
    { title: 'The neighbours of Winter Street', logo: null, roomId: null, who: 'Everybody · 3 here', ends },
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
  drawBar(560, { call: { ...NO_CALL, press } });
  await page.getByRole('button', { name: 'Start call' }).dblClick();
  expect(press).toHaveBeenCalledOnce();
});

test('the countdown of a room leaves either words of who is there, or nothing of them', () => {
  const ends = h('span', { class: 'fusePill' }, 'Self-destructs in 0:59') as RoomBar['ends'];
  const shown = (width: number) => {
    drawBar(width, { ends });
    const line = document.querySelector('.room-line')?.getBoundingClientRect() as DOMRect;
    const [who, pill] = ['#roomWho', '.fusePill'].map((each) =>
      document.querySelector(each)?.getBoundingClientRect(),
    ) as [DOMRect, DOMRect];
    expect(pill.top).toBeLessThan(line.bottom);
    return who.top < line.bottom ? who.width : 0;
  };
  const widths = Array.from({ length: 30 }, (_, index) => shown(380 + 15 * index));
  expect(widths.filter((width) => width > 0 && width < 80)).toEqual([]);
  expect([widths[0], widths.at(-1)]).toEqual([0, expect.toSatisfy((width: number) => width > 100)]);
});
