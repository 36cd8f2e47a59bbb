import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { createRoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { generateRoomSecret } from '../../../../lib/room/room-keys.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { createRoomContext, type RoomAccess } from '../../open/room-context.ts';
import { personInMemory } from '../../records/records-fixture.ts';
import type { LinkChange } from '../link/link-changes.ts';
import { openInviteDialog } from './invite-dialog.tsx';

afterEach(() => {
  vi.restoreAllMocks();
  document.body.replaceChildren();
});

/** Of a room whose maker lets people in. */
function openDialog(
  make: (change: LinkChange) => Promise<string> = async () => 'Done.',
  relays: readonly string[] = ['wss://nos.lol/'],
) {
  const room = createRoomContext('link', 'Choir');
  const { invitation, inviterSk } = createRoomInvitation();
  const access = {
    roomId: 'a'.repeat(64),
    secret: generateRoomSecret(),
    invitation,
    inviterSk,
    relays,
    iceUrls: [],
  };
  room.load({ ...access, policy: null, name: 'Choir' } as unknown as RoomAccess);
  const page = { window, clock: createFakeClock(), linkBase: 'https://quendle.invalid/j/', webOrigin: null };
  const tools = { page, transport: {}, say: vi.fn() };
  const open = { ...tools, person: { records: personInMemory() }, session: { roomId: access.roomId, keepsRoom: true } };
  openInviteDialog(Object.assign(room, open) as unknown as OpenRoom, { make });
  return { room, access };
}
const status = () => document.querySelector('#inviteStatus')?.textContent;

test('the link is copied with one key, and stays selected where the browser refuses', async () => {
  const write = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue();
  openDialog();
  const link = document.querySelector<HTMLInputElement>('#shareUrl')?.value;
  await userEvent.keyboard('{Enter}');
  await expect.poll(status).toMatch('Link copied.');
  // nothing happens when others press such a link, so what to do with it goes along
  expect(link).toMatch(/^quendle:\/\/join#/);
  expect(write).toHaveBeenCalledWith(
    `Open Quendle on your computer, press “Open an invite link” and paste this.\n${link}`,
  );
  const code = () => document.querySelector('.link-and-code')?.firstElementChild?.textContent;
  expect(code()).toMatch(/^For phones and browsers your group needs an address of its own\. .*docs\/own-address\.md/);

  write.mockRejectedValue(new DOMException('No permission', 'NotAllowedError'));
  const byHand = vi.spyOn(document, 'execCommand').mockReturnValue(false);
  await userEvent.keyboard('{Enter}');
  await expect.poll(status).toMatch('Automatic copy was unavailable.');
  expect(byHand).toHaveBeenCalledWith('copy');
  expect(getSelection()?.toString()).toBe(link);

  await userEvent.keyboard('{Escape}');
  await expect.poll(() => document.querySelector('dialog')).toBeNull();
});

test('a room on relays of this computer alone says so in place of the code', async () => {
  openDialog(undefined, ['wss://127.0.0.1:4869/', 'wss://relay.example:4869/']);
  const note = page.getByText('Only windows on this computer can open this link.');
  await expect.element(note).toHaveTextContent('Start Quendle with npm start -- --online to reach others.');
  await expect.element(page.getByRole('img')).not.toBeInTheDocument();
});

test('a failed change says why and can be tried again, and another link takes the place of the one shown', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const make = vi.fn<(change: LinkChange) => Promise<string>>();
  const { room } = openDialog(make);
  make.mockRejectedValueOnce(new Error('No relay answers.'));
  await userEvent.click(page.getByRole('button', { name: 'Replace the link' }));
  await expect.poll(status).toBe('No relay answers.');

  const before = document.querySelector<HTMLInputElement>('#shareUrl')?.value;
  make.mockImplementationOnce(async () => {
    room.changeLink('another', createRoomInvitation(true));
    return 'This room now stays open.';
  });
  await userEvent.click(page.getByRole('button', { name: 'Keep this room open' }));
  await expect.poll(status).toBe('This room now stays open.');
  expect(make.mock.calls).toEqual([['replace'], ['keepOpen']]);
  expect(document.querySelector<HTMLInputElement>('#shareUrl')?.value).not.toBe(before);
  await expect.element(page.getByRole('switch')).not.toBeInTheDocument();
});
