import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { makeLogoRecord } from '../../../../lib/chat/logo-image.ts';
import { systemClock } from '../../../../lib/flow/clock.ts';
import { createSecondHand } from '../../../../lib/flow/second-hand.ts';
import type { SavedRoom } from '../../records/saved-room.ts';
import type { Status } from '../../shell/status-line.ts';
import '../../../../web/styles/components.css';
import { createRoomListScreen } from './show-room-list.ts';

const room = (name: string, openedAt: number): SavedRoom => ({
  ...{ roomId: openedAt.toString(16).repeat(64), link: `link of ${name}`, openedAt, readAt: 0, readIds: [], name },
});

/** A PNG of one pixel. */
const PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

test('The list is one stop for Tab, and the arrow keys walk its rooms', async () => {
  document.body.innerHTML = '<div id="rooms"></div><button id="newRoom">New room</button>';
  const element = document.getElementById('rooms') as HTMLElement;
  let rooms = [room('Attic', 3), room('Boats', 2), room('Choir', 1)];
  const open = vi.fn();
  const sync = { status: null as Status | null, lost: 0, retry: vi.fn() };
  const draw = createRoomListScreen({
    element,
    seconds: createSecondHand(systemClock),
    timeOfDay: () => null,
    summary: () => null,
    open,
    sync,
  });
  const show = (shownLink: string | null) => draw(rooms, shownLink);
  show('link of Boats');
  const focused = () => document.activeElement?.querySelector('.row-title')?.textContent;

  await userEvent.keyboard('{Tab}');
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
  expect(open.mock.lastCall?.[0]).toMatchObject({ link: 'link of Choir', title: 'Choir' });
  await userEvent.keyboard('{Tab}');
  expect(document.activeElement?.id).toBe('newRoom');
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}');
  expect(focused()).toBe('Choir');

  rooms = [];
  show(null);
  await expect.element(page.getByText('No rooms on this device yet')).toBeVisible();
  sync.status = { kind: 'problem', text: 'Sync was not confirmed.' };
  show(null);
  await page.getByRole('button', { name: 'Retry room sync' }).click();
  expect(sync.retry).toHaveBeenCalledOnce();
});

test('A row reads out what is new in its room, and shows texts of others as they are', async () => {
  document.body.innerHTML = '<div id="rooms"></div>';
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
  const draw = createRoomListScreen({
    element: document.getElementById('rooms') as HTMLElement,
    seconds: { now: 5, listen: () => () => {} },
    timeOfDay: () => '08:31 AM',
    summary: ({ roomId }) =>
      roomId === attic.roomId
        ? { name: 'Loft', logo, unread: 120, here: 'Ann and Ben are here', latest }
        : { name: null, logo: null, unread: 0, here: null, latest: roomId === boats.roomId ? null : latest },
    open() {},
    sync: { status: null, lost: 0, retry() {} },
  });
  draw([attic, boats, choir, dance], null);
  const named = (name: string) => page.getByRole('button', { name, exact: true });
  await expect.element(named('Loft Ann and Ben are here 08:31 AM Ann: <b>See you</b> 99+ unread')).toBeVisible();
  await expect.element(named('Boats 08:31 AM')).toBeVisible();
  await expect.element(named('Choir Ends in 23 hours 59 minutes 08:31 AM Ann: <b>See you</b>')).toBeVisible();
  // how long it has left is the news then
  await expect.element(named('Dance 08:31 AM Ends in under 1 minute')).toBeVisible();
  await expect.poll(() => document.querySelector('.avatar-picture.loaded')).not.toBeNull();
});
