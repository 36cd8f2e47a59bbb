/*
 * Opens the room consent dialog in a real browser and checks which ways out of it count as a yes.
 * One test presses "Allow" and then tries four endings that must be a no; the other asks questions
 * that must be turned down before a dialog appears. The clock is a fake one, so the ten minutes
 * pass at once.
 */
import { afterEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { createLife } from '../../../lib/flow/life.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createRoomConsent } from './consent-dialog.tsx';

const [persona, device, homeBox] = ['a', 'b', 'c'].map((digit) => digit.repeat(64)) as [string, string, string];
const principal = 'https://quendle.example';
const scope = { principal, persona, device, homeBox, method: 'signLeafBindingV1/1' } as const;

const isOpen = () => document.getElementById('mlsRoomConsent') !== null;
afterEach(() => expect(isOpen()).toBe(false));

function newConsent() {
  const [clock, life] = [createFakeClock(), createLife()];
  return { clock, life, ...createRoomConsent({ document, clock, life, principal, persona }) };
}

test('only a press on "Allow" allows anything, and "Deny" has the focus', async () => {
  const { clock, life, ask } = newConsent();
  const asked = ask(scope);
  await expect.element(page.getByRole('alertdialog')).toHaveTextContent(homeBox);
  expect(document.activeElement?.textContent).toBe('Deny');
  // one at a time
  expect(await ask(scope)).toBe('deny');
  // The title also begins with "Allow", so without `exact` the text would match twice.
  await page.getByText('Allow', { exact: true }).click();
  expect(await asked).toBe('approve');

  const ways = [
    () => userEvent.keyboard('{Enter}'),
    () => userEvent.keyboard('{Escape}'),
    () => clock.pass(600_000),
    () => life.close(),
  ];
  // Closing the life stands last: after it a question is declined unshown, and `isOpen()` would be
  // false for a way that followed.
  for (const end of ways) {
    const asked = ask(scope);
    expect(isOpen()).toBe(true);
    await end();
    expect(await asked).toBe('deny');
  }
});

test('a question for another persona, or after the operation has ended, is declined without being shown', async () => {
  const { life, ask } = newConsent();
  expect(await ask({ ...scope, persona: device })).toBe('deny');
  await life.close();
  expect(await ask(scope)).toBe('deny');
});
