import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { createRoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { encodeRoomFragment } from '../../../../lib/room/links/room-link.ts';
import { openLinkSheet } from './open-link-sheet.tsx';

const FRAGMENT = encodeRoomFragment({ relays: [], iceUrls: [], invitation: createRoomInvitation(true).invitation });

beforeEach(() => {
  document.body.innerHTML = `
    <button id="newMenuButton" popovertarget="menu">+</button>
    <div id="menu" popover><button id="newMenuLink">Open an invite link…</button></div>`;
});

function wire() {
  const open = vi.fn();
  document.getElementById('newMenuLink')?.addEventListener('click', () => openLinkSheet(document, open, vi.fn()));
  return open;
}

const openFromMenu = () => userEvent.keyboard('{Tab}{Enter}{Tab}{Enter}');
const focusedId = () => document.activeElement?.id;

test('Only a whole link is opened, whatever its host', async () => {
  const open = wire();
  await openFromMenu();
  const refused = {
    '': 'Paste the invite link you were sent.',
    'https://rooms.example/': 'That is not a whole invite link.',
    [`https://rooms.example/#${FRAGMENT.slice(0, -30)}`]: 'That is not a whole invite link.',
    [`ftp://rooms.example/#${FRAGMENT}`]: 'That is not a whole invite link.',
  };
  for (const [text, problem] of Object.entries(refused)) {
    await userEvent.fill(page.getByRole('textbox', { name: 'Invite link' }), text);
    await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
    await userEvent.keyboard('{Enter}');
    await expect.element(page.getByRole('alert')).toHaveTextContent(problem);
  }
  await userEvent.fill(page.getByRole('textbox', { name: 'Invite link' }), ` https://rooms.example/j/#${FRAGMENT}\n`);
  await userEvent.keyboard('{Enter}');
  expect(open).toHaveBeenCalledExactlyOnceWith(FRAGMENT);
  expect(document.querySelector('dialog')).toBeNull();
});

test('After Escape the focus is back where the menu was', async () => {
  wire();
  await openFromMenu();
  expect(focusedId()).toBe('url');
  await userEvent.keyboard('{Escape}');
  await expect.poll(focusedId).toBe('newMenuButton');
});
