/*
 * Drives the sheet for invite links in a real browser, from the menu to the function that opens
 * what the link leads to. Each test builds a small menu, wires it to mocks for rooms and boards,
 * and goes through the keyboard as a person would. What counts is which mock is called with what:
 * a room gets the bare fragment, a board the whole link.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { createRoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import { encodeRoomFragment } from '../../../../lib/room/links/room-link.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { weeklyLink } from '../invite/weekly/weekly-link.ts';
import { openLinkSheet } from './open-link-sheet.tsx';

const { invitation, inviterSk } = createRoomInvitation(true);
const FRAGMENT = encodeRoomFragment({ relays: [], iceUrls: [], invitation });
/** As a later version might write it. */
const LATER = btoa(JSON.stringify({ v: 12, x: 'a'.repeat(40) })).replaceAll('=', '');

beforeEach(() => {
  document.body.innerHTML = `
    <button id="newMenuButton" popovertarget="menu">+</button>
    <div id="menu" popover><button id="newMenuLink">Open an invite link…</button></div>`;
});

/**
 * The stub for other links knows a board by its ending "#board" alone, and gives null for
 * everything else, as the sheet expects of openerOf. Call this before the menu is used, since it
 * puts the click handler on the menu item.
 */
function wire() {
  const [openRoom, openBoard] = [vi.fn(), vi.fn()];
  const openerOf = (link: string) => (link.endsWith('#board') ? () => openBoard(link) : null);
  const needs = { clock: createFakeClock(), openRoom, openerOf, diagnose: vi.fn() };
  document.getElementById('newMenuLink')?.addEventListener('click', () => openLinkSheet(document, needs));
  return { openRoom, openBoard };
}

/**
 * The first Tab reaches the + button and Enter shows the popover, then the second Tab reaches its
 * item and Enter clicks it.
 */
const openFromMenu = () => userEvent.keyboard('{Tab}{Enter}{Tab}{Enter}');
const focusedId = () => document.activeElement?.id;

test('Only a whole link is opened, whatever its host', async () => {
  const { openRoom, openBoard } = wire();
  await openFromMenu();
  const refused = {
    '': 'Paste the invite link you were sent.',
    'https://rooms.example/': 'That is not a whole invite link.',
    [`https://rooms.example/#${FRAGMENT.slice(0, -30)}`]: 'That is not a whole invite link.',
    [`ftp://rooms.example/#${FRAGMENT}`]: 'That is not a whole invite link.',
    [`https://rooms.example/#${LATER}`]: 'This link needs a newer version of Quendle.',
  };
  // toHaveTextContent is content with a part of the text, so the first sentence of a longer
  // message is enough here.
  for (const [text, problem] of Object.entries(refused)) {
    await userEvent.fill(page.getByRole('textbox', { name: 'Invite link' }), text);
    // Typing must take the old message away. Three cases in a row expect the same words, so
    // without this check a message left over from the case before would pass for a new one.
    await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
    await userEvent.keyboard('{Enter}');
    await expect.element(page.getByRole('alert')).toHaveTextContent(problem);
  }
  await userEvent.fill(page.getByRole('textbox', { name: 'Invite link' }), ` https://rooms.example/j/#${FRAGMENT}\n`);
  await userEvent.keyboard('{Enter}');
  expect(openRoom).toHaveBeenCalledExactlyOnceWith(FRAGMENT);
  // The sheet closes itself before it opens the room, so no dialog may be left.
  expect(document.querySelector('dialog')).toBeNull();

  await openFromMenu();
  await userEvent.fill(page.getByRole('textbox', { name: 'Invite link' }), 'https://boards.example/#board');
  await userEvent.keyboard('{Enter}');
  expect(openBoard).toHaveBeenCalledExactlyOnceWith('https://boards.example/#board');
});

test('a link is found in a message that was pasted whole, in the form of the program as well', async () => {
  const { openRoom, openBoard } = wire();
  // The board's message has an ordinary web address before the link that counts: an address that
  // opens nothing must not end the search. In the second message the full stop after the link must
  // not become part of the fragment.
  const messages = {
    room: `Ada wrote:\nOpen Quendle and paste this.\nquendle://join#${FRAGMENT}\nSee you!`,
    roomOfHost: `Here it is: https://chat.example.org/j/#${FRAGMENT}.`,
    board: 'Our plan\nhttps://news.example/today\nquendle://join#board\nAda',
  };
  for (const message of Object.values(messages)) {
    await openFromMenu();
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', message);
    // The event has to be cancelable, or preventDefault in the paste handler would have no effect
    // and dispatchEvent would give true every time. An event made by a script enters no text
    // itself, which is why execCommand does it below.
    const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
    // the browser itself enters what has no lines
    if (document.activeElement?.dispatchEvent(paste)) document.execCommand('insertText', false, message);
    await userEvent.keyboard('{Enter}');
  }
  expect(openRoom.mock.calls).toEqual([[FRAGMENT], [FRAGMENT]]);
  // The program's own form arrives as a web address, because the sheet rewrites each link before
  // it looks for what opens it.
  expect(openBoard).toHaveBeenCalledExactlyOnceWith('https://quendle.invalid/j/#board');
});

test('the link of a weekly meeting says when it is, and leads into its room', async () => {
  const { openRoom } = wire();
  await openFromMenu();
  const meeting = { title: 'Garden evening', first: '2026-01-05T20:00', zone: 'Europe/Berlin', minutes: 60 };
  const link = weeklyLink(`https://rooms.example/j/#${FRAGMENT}`, meeting, inviterSk);
  await userEvent.fill(page.getByRole('textbox', { name: 'Invite link' }), link);
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('heading', { name: 'Garden evening' })).toBeVisible();
  // Enter has only brought up the sheet of the meeting. The room is opened by this button, hence
  // one call in all.
  await userEvent.click(page.getByRole('button', { name: 'Join the room' }));
  expect(openRoom).toHaveBeenCalledExactlyOnceWith(FRAGMENT);
});

test('After Escape the focus is back where the menu was', async () => {
  wire();
  await openFromMenu();
  expect(focusedId()).toBe('url');
  await userEvent.keyboard('{Escape}');
  // The item that was clicked sits inside the popover, so the focus is expected on the button that
  // shows it. It may come back a moment after the key, so the test polls.
  await expect.poll(focusedId).toBe('newMenuButton');
});
