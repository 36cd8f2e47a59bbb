/*
 * Runs the whole login in a real browser page, with a fake clock, scripted sockets and a store in
 * memory. One test lets a request for the phone run out and starts another; the other answers a
 * request on this device and expects a session. The login promise is left pending while the test
 * works the dialog, and is awaited at the end. Polling covers the time until the screen has caught
 * up.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { fromHex } from '../../../lib/crypto/bytes.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { scriptedSockets } from '../../../testing/scripted-socket.ts';
import { login } from '../login.ts';
import { APART, PUBKEY_1, SECRET_1 } from '../login-fixture.ts';
import { answerRequest } from '../signer-app-fixture.ts';
import { loginDialog } from './login-dialog.tsx';

/**
 * Looks the element up anew on each call, since changing screens replaces the elements.
 */
const find = (selector: string) => document.querySelector<HTMLElement>(`#obrin-login-dialog ${selector}`);
const text = (selector: string) => find(selector)?.textContent;
/**
 * Empty while there is no link, so polling can go on instead of throwing.
 */
const link = () => (find('#obrin-login-open-obrin') as HTMLAnchorElement | null)?.href ?? '';

afterEach(() => {
  vi.restoreAllMocks();
  // A test that fails halfway leaves its dialog open, and the next one on this document would wait
  // behind it. Closing it settles the login with null.
  document.querySelector<HTMLDialogElement>('#obrin-login-dialog')?.close();
});

function open(preferredMethod?: string) {
  const clock = createFakeClock();
  const { opened, openSocket } = scriptedSockets();
  const session = login({
    ...APART,
    appName: 'Quendle',
    storage: createMemoryStore(),
    clock,
    openSocket,
    host: { document },
    dialog: loginDialog(document),
    ...(preferredMethod && { preferredMethod }),
  });
  return { session, clock, opened };
}

test('a request for the phone counts down, and a new one can be started when nobody answered', async () => {
  const { session, clock } = open();
  await expect.poll(() => find('[data-choice=remote-obrin]')).toBeTruthy();
  await userEvent.click(find('[data-choice=remote-obrin]') as HTMLElement);
  await expect.poll(() => text('#obrin-login-countdown')).toBe('Approve on your phone · 5:00 remaining');
  const first = link();
  await clock.pass(55_000);
  // 5:00 less 55 seconds is 4:05.
  await expect.poll(() => text('#obrin-login-countdown')).toBe('Approve on your phone · 4:05 remaining');

  // 55 and 245 seconds make 300, the full five minutes.
  await clock.pass(245_000);
  await expect.poll(() => text('#obrin-login-status')).toMatch(/^✗ This sign-in request expired\./);
  expect(text('[data-action=back]')).toBe('Start again');
  await userEvent.click(find('[data-action=back]') as HTMLElement);
  await expect.poll(() => find('[data-choice=remote-obrin]')).toBeTruthy();
  await userEvent.click(find('[data-choice=remote-obrin]') as HTMLElement);
  await expect.poll(link).toMatch(/&t=/);
  // Starting again has to make a new request, not show the expired one.
  expect(link()).not.toBe(first);
  // Escape fires the dialog's cancel event, which resolves the login with null.
  await userEvent.keyboard('{Escape}');
  expect(await session).toBeNull();
});

test('on this device the signer opens in a tab of its own, and its approval signs in', async () => {
  // Keeps a real tab from opening. The sign-in has to go on even though window.open returns null.
  const openWindow = vi.spyOn(window, 'open').mockReturnValue(null);
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { session, clock, opened } = open('local-obrin');
  await expect.poll(link).toMatch(/^https:\/\/signer\.example\//);
  expect(openWindow.mock.calls).toEqual([[link(), '_blank', 'noopener,noreferrer']]);
  await expect.poll(() => opened.length).toBeGreaterThan(0);
  opened[0]?.open();
  // Dated by the fake clock, the same one the login runs on.
  const answer = answerRequest(link(), { secretKey: fromHex(SECRET_1), now: nowSeconds(clock) });
  // The second item of the first message sent is the subscription id, which a Nostr relay repeats
  // when it delivers an event.
  opened[0]?.say('EVENT', opened[0].sent[0]?.[1], answer);
  expect(await session).toMatchObject({ pubkey: PUBKEY_1, method: 'redirect' });
});
