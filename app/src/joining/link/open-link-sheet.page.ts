import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { createRoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { encodeRoomFragment } from '../../../../lib/room/links/room-link.ts';
import { createOpenLinkSheet } from './open-link-sheet.tsx';

const FRAGMENT = encodeRoomFragment({ relays: [], iceUrls: [], invitation: createRoomInvitation(true).invitation });

beforeEach(() => {
  document.body.innerHTML = `
    <button id="newMenuButton" popovertarget="menu">+</button>
    <div id="menu" popover><button id="newMenuLink">Open an invite link…</button></div>
    <dialog id="openLink"></dialog>`;
});

function wire() {
  const dialog = document.querySelector('dialog') as HTMLDialogElement;
  const open = vi.fn();
  const openSheet = createOpenLinkSheet({ dialog, open });
  document.getElementById('newMenuLink')?.addEventListener('click', () => {
    document.getElementById('menu')?.hidePopover();
    openSheet();
  });
  return { dialog, open };
}

const openFromMenu = () => userEvent.keyboard('{Tab}{Enter}{Tab}{Enter}');
const focusedId = () => document.activeElement?.id;

test('Only a whole link is opened, whatever its host', async () => {
  const { dialog, open } = wire();
  await openFromMenu();
  const refused = {
    '': 'Paste the invite link you were sent.',
    'https://rooms.example/': 'That is not a whole invite link.',
    [`https://rooms.example/#${FRAGMENT.slice(0, -30)}`]: 'That is not a whole invite link.',
    [`ftp://rooms.example/#${FRAGMENT}`]: 'That is not a whole invite link.',
  };
  for (const [text, problem] of Object.entries(refused)) {
    await userEvent.fill(page.getByLabelText('Invite link'), text);
    await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
    await userEvent.keyboard('{Enter}');
    await expect.element(page.getByRole('alert')).toHaveTextContent(problem);
  }
  await userEvent.fill(page.getByLabelText('Invite link'), ` https://rooms.example/j/#${FRAGMENT}\n`);
  await userEvent.keyboard('{Enter}');
  expect(open).toHaveBeenCalledExactlyOnceWith(FRAGMENT);
  expect([dialog.open, dialog.childElementCount]).toEqual([false, 0]);
});

test('After Escape the focus is back where the menu was', async () => {
  wire();
  await openFromMenu();
  expect(focusedId()).toBe('url');
  await userEvent.keyboard('{Escape}');
  await expect.poll(focusedId).toBe('newMenuButton');
});
