import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { SavedRoom } from '../room-records/saved-room.ts';
import type { Status } from '../shell/status-line.ts';
import { createRoomList } from './show-room-list.ts';

const room = (name: string, openedAt: number): SavedRoom => ({
  ...{ roomId: openedAt.toString(16).repeat(64), link: `link of ${name}`, openedAt, readAt: 0, readIds: [], name },
});

test('The list is one stop for Tab, and the arrow keys walk its rooms', async () => {
  document.body.innerHTML = '<div id="rooms"></div><button id="newRoom">New room</button>';
  const element = document.getElementById('rooms') as HTMLElement;
  let rooms = [room('Attic', 3), room('Boats', 2), room('Choir', 1)];
  const open = vi.fn();
  const sync = { status: null as Status | null, retry: vi.fn() };
  const clock = { nowMs: Date.now, later: () => () => {} };
  const show = createRoomList({ element, clock, rooms: () => rooms, open, sync });
  show('link of Boats');
  const focused = () => document.activeElement?.querySelector('.room-name')?.textContent;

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
