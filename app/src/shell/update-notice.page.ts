import { expect, test, vi } from 'vitest';
import type { UpdaterState } from '../../../lib/desktop-bridge.ts';
import { setUpUpdateNotice } from './update-notice.tsx';

test('an update waits for the person, and says when it could not be installed', async () => {
  const element = document.body.appendChild(document.createElement('section'));
  let hear = (_state: UpdaterState) => {};
  let isOnCall = true;
  let mayLoseWork = true;
  const installUpdate = vi.fn(async () => false);
  const desktop = {
    updateState: async (): Promise<UpdaterState> => ({ phase: 'disabled' }),
    onUpdateState(listener: typeof hear) {
      hear = listener;
      return () => {};
    },
    installUpdate,
  };
  setUpUpdateNotice({ element, desktop, mayLoseWork: () => mayLoseWork, isOnCall: () => isOnCall });
  const words = () => element.querySelector('p')?.textContent;
  const button = () => element.querySelector('button');
  const unverified = { phase: 'error', unverified: true } as const;
  hear(unverified);
  hear({ phase: 'idle' });
  expect(button()?.textContent).toBe('Dismiss');
  button()?.click();
  hear(unverified);
  hear({ phase: 'error' });
  expect(element.hidden).toBe(true);

  hear({ phase: 'ready', version: '1.2.3' });
  expect(words()).toBe('Quendle 1.2.3 is ready. Restart when you are ready.');
  hear({ phase: 'ready' });
  expect(words()).toBe('A signed Quendle update is ready. Restart when you are ready.');
  button()?.click();
  expect(words()).toBe('Leave the call first, then restart.');
  isOnCall = false;
  button()?.click();
  expect(words()).toMatch('Send or copy it first');
  expect(installUpdate).not.toHaveBeenCalled();
  mayLoseWork = false;
  button()?.click();
  expect(button()?.textContent).toBe('Restarting…');
  await expect.poll(() => button()?.textContent).toBe('Try updating again');
  expect(words()).toBe('The update could not restart Quendle. Try again.');

  // withdrawn
  hear({ phase: 'idle' });
  expect(element.hidden).toBe(true);
});
