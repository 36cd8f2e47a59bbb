import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { makeLogoRecord } from '../../../../lib/chat/logo-image.ts';
import { createLife } from '../../../../lib/flow/life.ts';
import { createRoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { encodeRoomLink } from '../../../../lib/room/links/room-link.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import type { RoomNotifications } from '../../notifications/room-notifications.ts';
import type { SavedRoom } from '../../records/saved-room.ts';
import type { Status } from '../../shell/status-line.ts';
import '../../../../web/styles/components.css';
import '../../../../web/styles/room-list.css';
import { followUse } from './list-in-use.ts';
import { roomsAskedFor } from './rooms-asked-for.ts';
import { createRoomListScreen, type RoomListScreenNeeds } from './show-room-list.ts';

const room = (name: string, openedAt: number): SavedRoom => ({
  roomId: openedAt.toString(16).repeat(64),
  link: `link of ${name}`,
  openedAt,
  readAt: 0,
  readIds: [],
  name,
});

/** A PNG of one pixel. */
const PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

function setUp(needs: Partial<RoomListScreenNeeds> = {}) {
  document.body.innerHTML = '<div id="rooms"></div><button id="newRoom">New room</button>';
  const choices: RoomNotifications = { level: 'inherit', mute: null, choose: vi.fn(), muteFor: vi.fn() };
  const actions = {
    open: vi.fn(),
    pin: vi.fn(),
    forget: vi.fn(),
    forgetRequest: vi.fn(),
    tidyUp: vi.fn(),
    dismiss: vi.fn(),
    notifications: () => choices,
  };
  const sync = { status: null as Status | null, lost: 0, retry: vi.fn() };
  const screen = createRoomListScreen({
    element: document.getElementById('rooms') as HTMLElement,
    seconds: { now: 5, listen: () => () => {} },
    actions,
    sync,
    timeOfDay: () => null,
    summary: () => null,
    pins: () => new Set<string>(),
    isMuted: () => false,
    isInUse: () => false,
    selfDestructed: () => [],
    projects: () => [],
    ...needs,
  });
  return { ...screen, actions, sync, choices };
}

const focused = () =>
  document.activeElement?.querySelector('.row-title')?.textContent ?? document.activeElement?.ariaLabel;

test('The list is one stop for Tab, and the arrow keys walk its rooms', async () => {
  const { draw, actions, sync } = setUp();
  let rooms = [room('Attic', 3), room('Boats', 2), room('Choir', 1)];
  const show = (shownLink: string | null) => draw(rooms, shownLink);
  show('link of Boats');

  await userEvent.keyboard('{Tab}{Tab}');
  expect(focused()).toBe('Boats');
  const steps = { ArrowDown: 'Choir', Home: 'Attic', ArrowUp: 'Attic', End: 'Choir' };
  for (const [key, name] of Object.entries(steps)) {
    await userEvent.keyboard(`{${key}}`);
    expect(focused(), key).toBe(name);
  }

  rooms = [room('Dance', 4), ...rooms];
  show('link of Boats');
  expect(focused()).toBe('Choir');
  await userEvent.keyboard('{Enter}');
  expect(actions.open.mock.lastCall?.[0]).toMatchObject({ link: 'link of Choir', title: 'Choir' });
  await userEvent.keyboard('{Tab}');
  expect(document.activeElement?.id).toBe('newRoom');
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}');
  expect(focused()).toBe('Choir');

  // a row that goes leaves the focus to the next
  rooms = rooms.slice(0, -1);
  show('link of Boats');
  expect(focused()).toBe('Boats');

  rooms = [];
  show(null);
  await expect.element(page.getByText('No rooms on this device yet')).toBeVisible();
  sync.status = { kind: 'problem', text: 'Sync was not confirmed.' };
  show(null);
  await page.getByRole('button', { name: 'Retry room sync' }).click();
  expect(sync.retry).toHaveBeenCalledOnce();
});

test('Rows keep their places while the pointer or the focus is in the list, and get in order afterwards', async () => {
  const clock = createFakeClock();
  const life = createLife();
  let draw = () => {};
  const isInUse = { of: () => false };
  const list = setUp({ isInUse: () => isInUse.of() });
  isInUse.of = followUse(life, document.getElementById('rooms') as HTMLElement, { clock, onLeft: () => draw() });
  let rooms = [room('Attic', 3), room('Boats', 2)];
  draw = () => list.draw(rooms, null);
  const titles = () => [...document.querySelectorAll('.row-title')].map(({ textContent }) => textContent);
  const newRoom = page.getByRole('button', { name: 'New room' });
  draw();

  await page.getByRole('button', { name: 'Boats', exact: true }).hover();
  rooms = [room('Attic', 3), { ...room('Boats', 2), openedAt: 4 }];
  draw();
  expect(titles()).toEqual(['Attic', 'Boats']);
  await newRoom.hover();
  // a person who has slipped off the edge is back in a moment
  await clock.pass(500);
  expect(titles()).toEqual(['Attic', 'Boats']);
  await clock.pass(500);
  expect(titles()).toEqual(['Boats', 'Attic']);

  // the pointer stays where it was while the person writes elsewhere, and moves before they press the next row
  await page.getByRole('button', { name: 'Boats', exact: true }).hover();
  rooms = [{ ...room('Attic', 3), openedAt: 5 }, rooms[1] as SavedRoom];
  draw();
  await clock.pass(9000);
  expect(titles()).toEqual(['Boats', 'Attic']);
  await clock.pass(1000);
  expect(titles()).toEqual(['Attic', 'Boats']);
  await page.getByRole('button', { name: 'Boats', exact: true }).hover();
  rooms = [room('Attic', 3), { ...room('Boats', 2), openedAt: 4 }];
  draw();
  expect(titles()).toEqual(['Attic', 'Boats']);
  await newRoom.hover();
  await clock.pass(1000);
  expect(titles()).toEqual(['Boats', 'Attic']);

  await userEvent.keyboard('{Tab}{Tab}{ArrowDown}');
  expect(focused()).toBe('Attic');
  rooms = rooms.map((each) => (each.name === 'Attic' ? { ...each, openedAt: 5 } : each));
  draw();
  expect(titles()).toEqual(['Boats', 'Attic']);
  await userEvent.keyboard('{Tab}');
  expect(document.activeElement?.id).toBe('newRoom');
  await clock.pass(1000);
  expect(titles()).toEqual(['Attic', 'Boats']);
  // the row that has the focus takes it along
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}{ArrowDown}');
  rooms = rooms.map((each) => (each.name === 'Boats' ? { ...each, openedAt: 6 } : each));
  draw();
  expect([focused(), ...titles()]).toEqual(['Boats', 'Attic', 'Boats']);
  await clock.pass(10_000);
  expect([focused(), ...titles()]).toEqual(['Boats', 'Boats', 'Attic']);
  void life.close();
});

test('A person who chooses a room with the pointer goes on in it, and by the keyboard in the list', async () => {
  const { draw, actions } = setUp();
  draw([room('Attic', 3), room('Boats', 2)], null);
  await page.getByRole('button', { name: 'Boats', exact: true }).click();
  expect([actions.open.mock.calls.length, document.activeElement]).toEqual([1, document.body]);
  document.querySelector<HTMLElement>('.open')?.focus();
  await userEvent.keyboard('{Enter}');
  expect([actions.open.mock.calls.length, focused()]).toEqual([2, 'Attic']);
});

test('A room has a menu, by its button and by the other mouse button', async () => {
  const { draw, actions } = setUp();
  draw([room('Attic', 3), room('Boats', 2)], null);
  await userEvent.keyboard('{Tab}{Tab}{ArrowRight}');
  expect(focused()).toBe('Menu for Attic');
  await userEvent.keyboard('{ArrowLeft}{ArrowRight}{ArrowUp}');
  await expect.poll(() => document.activeElement?.ariaLabel).toBe('Forget room…');
  await userEvent.keyboard('{Enter}');
  expect(actions.forget.mock.lastCall?.[0]).toMatchObject({ title: 'Attic' });
  expect(focused()).toBe('Menu for Attic');

  await page.getByRole('button', { name: 'Boats', exact: true }).click({ button: 'right' });
  // news of the room, which moves it, waits until the menu is closed
  draw(
    [
      { ...room('Attic', 3), endedAt: 1 },
      { ...room('Boats', 2), endedAt: 1 },
    ],
    null,
  );
  await page.getByRole('menuitem', { name: 'Pin' }).click();
  expect(actions.pin.mock.lastCall?.[0]).toMatchObject({ title: 'Boats' });
  await expect.element(page.getByText('Ended').first()).toBeVisible();
});

test('A room at whose door the person waits stands in the list once, and the request can be forgotten', async () => {
  const { draw, actions } = setUp();
  const { invitation } = createRoomInvitation();
  const terms = { invitation, relays: [], iceUrls: [], name: 'Reading circle' };
  const link = encodeRoomLink('https://rooms.example/j/', terms);
  const asked = [{ link, askedAt: 1, until: 90 }];
  expect(roomsAskedFor(asked, [{ ...room('Reading circle', 3), link }])).toEqual([]);
  draw([room('Attic', 3), ...roomsAskedFor(asked, [])], null);
  await page.getByRole('button', { name: 'Reading circle Asked to join' }).click({ button: 'right' });
  expect(document.querySelectorAll('[role="menu"]:popover-open [role="menuitem"]').length).toBe(1);
  await page.getByRole('menuitem', { name: 'Forget this request' }).click();
  expect(actions.forgetRequest.mock.lastCall?.[0]).toMatchObject({ link });
});

test('A room is muted from its menu, and its row says so', async () => {
  const muted = new Set<string>();
  const attic = room('Attic', 3);
  const { draw, choices } = setUp({ isMuted: (roomId) => muted.has(roomId) });
  draw([attic], null);
  await page.getByRole('button', { name: 'Attic', exact: true }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Notifications' }).click();
  await expect.element(page.getByRole('menuitemradio', { name: 'Use my default' })).toBeChecked();
  await page.getByRole('menuitem', { name: 'Mute for 1 day' }).click();
  expect(choices.muteFor).toHaveBeenCalledExactlyOnceWith(86_400);
  muted.add(attic.roomId);
  draw([attic], null);
  await expect.element(page.getByRole('button', { name: /^Attic Muted/ })).toBeVisible();
});

test('Rooms are found by their names, and older ones unfold', async () => {
  const now = 30 * 24 * 60 * 60;
  const { draw, find, actions } = setUp({ seconds: { now, listen: () => () => {} } });
  draw([room('Attic', now), room('Boats', now - 5), room('Old boats', 1), room('Old choir', 2)], null);
  const titles = () => [...document.querySelectorAll('.row-title')].map(({ textContent }) => textContent);
  expect(titles()).toEqual(['Attic', 'Boats']);

  find();
  await userEvent.keyboard('BOAT');
  expect(titles()).toEqual(['Boats', 'Old boats']);
  await userEvent.keyboard('{Enter}');
  expect(actions.open.mock.lastCall?.[0]).toMatchObject({ title: 'Boats' });
  await userEvent.keyboard('{Escape}');
  expect(titles()).toEqual(['Attic', 'Boats']);
  await userEvent.keyboard('{ArrowDown}');
  expect(focused()).toBe('Attic');

  const older = page.getByRole('button', { name: /^Older/ });
  await expect.element(older).toHaveAccessibleName('Older · 2');
  await older.click();
  await expect.element(older).toHaveAccessibleName('Older');
  await expect.element(older).toHaveFocus();
  expect(titles()).toEqual(['Attic', 'Boats', 'Old choir', 'Old boats']);
});

test('A row reads out what is new in its room, and shows texts of others as they are', async () => {
  const latest = { by: 'Ann', text: '<b>See you</b>', sentAt: 1 };
  const [attic, boats] = [room('Attic', 3), room('Boats', 2)];
  const lasting = { startsAt: 0, endsAt: 86_400 };
  const [choir, dance] = [
    { ...room('Choir', 1), ...lasting },
    { ...room('Dance', 4), ...lasting, endsAt: 50 },
  ];
  const logo = makeLogoRecord(
    Uint8Array.from(atob(PIXEL), (character) => character.charCodeAt(0)),
    'image/png',
  );
  const { draw } = setUp({
    timeOfDay: () => '08:31 AM',
    summary: ({ roomId }) =>
      roomId === attic.roomId
        ? { name: 'Loft', logo, unread: 120, here: 'Ann and Ben are here', latest }
        : { name: null, logo: null, unread: 0, here: null, latest: roomId === boats.roomId ? null : latest },
  });
  draw([attic, boats, choir, dance], null);
  const named = (name: string) => page.getByRole('button', { name, exact: true });
  await expect.element(named('Loft Ann and Ben are here 08:31 AM Ann: <b>See you</b> 99+ unread')).toBeVisible();
  await expect.element(named('Boats 08:31 AM')).toBeVisible();
  await expect.element(named('Choir Ends in 23 hours 59 minutes 08:31 AM Ann: <b>See you</b>')).toBeVisible();
  // in a room's last minutes, the news is how long it has left
  await expect.element(named('Dance 08:31 AM Ends in under 1 minute')).toBeVisible();
  await expect.poll(() => document.querySelector('.avatar-picture.loaded')).not.toBeNull();
});
