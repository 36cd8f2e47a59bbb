import { afterEach, expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { systemClock } from '../../../lib/flow/clock.ts';
import { login } from '../login.ts';
import { fakeExtension, memoryStore, NSEC_1, PUBKEY_1 } from '../login-fixture.ts';
import { loginDialog } from './login-dialog.tsx';

afterEach(() => document.body.replaceChildren());

function open(host: { nostr?: unknown } = {}) {
  const dialog = document.createElement('dialog');
  document.body.append(dialog);
  const session = login({
    appName: 'Quendle',
    origin: location.origin,
    storage: memoryStore(),
    clock: systemClock,
    host,
    dialog: loginDialog(dialog),
  });
  const find = (selector: string) => dialog.querySelector<HTMLInputElement>(selector) as HTMLInputElement;
  return { dialog, session, find, status: () => dialog.querySelector('[role=status]')?.textContent };
}

test('the person pastes a key, with the keyboard alone, and no field keeps it', async () => {
  const { dialog, session, find, status } = open();
  const key = find('#obrin-login-nsec-input');
  await expect.poll(() => document.activeElement).toBe(key);

  await userEvent.keyboard('{Enter}');
  await expect.poll(status).toBe('Please paste an nsec or ncryptsec.');
  await userEvent.keyboard('npub1{Enter}');
  await expect.poll(status).toBe('✗ invalid-nsec-format');

  await userEvent.fill(key, NSEC_1);
  expect(key.type).toBe('password');
  await userEvent.keyboard('{Enter}');
  expect(await session).toMatchObject({ pubkey: PUBKEY_1, method: 'nsec' });
  expect([dialog.open, key.value, dialog.innerHTML]).toEqual([false, '', '']);
});

test('a protected key asks for its password', async () => {
  const { session, find, status } = open();
  await userEvent.fill(
    find('#obrin-login-nsec-input'),
    'ncryptsec1qgg9947rlpvqu76pj5ecreduf9jxhselq2nae2kghhvd5g7dgjtcxfqtd67p9m0w57lspw8gsq6yphnm8623nsl8xn9j4jdzz84zm3frztj3z7s35vpzmqf6ksu8r89qk5z2zxfmu5gv8th8wclt0h4p',
  );
  await userEvent.keyboard('{Enter}');
  await expect.poll(status).toBe('This key is password-protected. Enter its password.');
  expect(document.activeElement).toBe(find('#obrin-login-nsec-password'));
  await userEvent.keyboard('wrong{Enter}');
  await expect.poll(status).toBe('✗ Wrong password, or this is not a valid ncryptsec.');

  await userEvent.click(find('[data-action=toggle-password]'));
  expect(find('#obrin-login-nsec-password').type).toBe('text');
  await userEvent.fill(find('#obrin-login-nsec-password'), 'nostr');
  await userEvent.click(find('[data-action=connect]'));
  expect((await session)?.method).toBe('nsec');
});

test('an extension is offered first, and Escape gives up at any point', async () => {
  const first = open({ nostr: fakeExtension() });
  await userEvent.click(first.find('[data-choice=nip07]'));
  expect(await first.session).toMatchObject({ pubkey: PUBKEY_1, method: 'nip07' });

  const second = open({ nostr: { ...fakeExtension(), getPublicKey: () => new Promise(() => {}) } });
  await userEvent.click(second.find('[data-choice=nip07]'));
  await expect.poll(second.status).toBe('Waiting for your extension…');
  await userEvent.click(second.find('[data-action=back]'));
  await userEvent.click(second.find('[data-choice=nsec]'));
  await userEvent.keyboard('{Escape}');
  expect(await second.session).toBeNull();
});
