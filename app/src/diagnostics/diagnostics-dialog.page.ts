/*
 * Walks through the diagnostics dialog in a browser, from a problem that the page already knows to
 * one that a trial brings up. The dialog asks `known` again at each draw, so the test changes
 * `account` and waits for the finding to follow.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { checkResult, SIGNER_UNAVAILABLE } from './check-result.ts';
import { type KnownCheck, openDiagnostics } from './diagnostics-dialog.tsx';

test('what failed stands on top with what to do, and the rest can be checked', async () => {
  const [reconnect, openSettings] = [vi.fn(), vi.fn()];
  let account = SIGNER_UNAVAILABLE;
  const known = (): readonly KnownCheck[] => [
    { icon: 'person', title: 'Ann', result: account },
    { icon: 'relay', title: 'Relays', result: checkResult('relays', 'ok', 'RELAYS_READY', 'All 4 answer', '') },
  ];
  const refused = Promise.reject(new DOMException('no', 'NotAllowedError'));
  // The promise is rejected before the dialog uses it. Without a handler it would count as an
  // unhandled rejection.
  refused.catch(() => {});
  openDiagnostics(
    {
      document,
      known,
      playSound: async () => {},
      devices: { getUserMedia: () => refused, enumerateDevices: async () => [] },
      access: { help: () => 'Allow it.', settings: (kind) => () => openSettings(kind) },
      checkCalls: async () => checkResult('device', 'ok', 'CALL_RELAY_READY', 'Works', ''),
      actions: { SIGNER_UNAVAILABLE: { label: 'Reconnect account', run: reconnect } },
    },
    null,
  );
  // Undefined when there is no finding, since its heading isn't drawn then.
  const finding = () => document.querySelector('#finding')?.textContent;
  const rows = () => Array.from(document.querySelectorAll('.checks .row-title'), (row) => row.textContent);
  // Ann's row is missing from the list because its result stands on top.
  expect([finding(), rows()]).toEqual([
    SIGNER_UNAVAILABLE.happened,
    ['Relays', 'Microphone', 'Camera', 'Sound', 'Relay for calls'],
  ]);
  await page.getByRole('button', { name: 'Reconnect account' }).click();
  expect(reconnect).toHaveBeenCalledOnce();

  // Nothing tells the dialog of this. Its timer draws again and asks `known`, so the old finding
  // goes a little later.
  account = checkResult('account', 'ok', 'SIGNER_READY', 'Connected', '');
  await expect.poll(finding).toBeUndefined();
  await page.getByRole('button', { name: 'Check the camera' }).click();
  await expect.poll(finding).toBe('Quendle was denied access to the camera.');
  await page.getByRole('button', { name: 'Open device settings' }).click();
  // The button opens the settings for the kind that was just refused.
  expect(openSettings).toHaveBeenCalledExactlyOnceWith('camera');
  await page.getByRole('button', { name: 'Close' }).click();
});
