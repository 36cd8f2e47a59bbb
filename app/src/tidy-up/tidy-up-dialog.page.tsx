/*
 * Tests the tidy-up dialog in a real browser page against a plan whose `run` stays pending until
 * the test settles it. That lets a test look at the dialog while it runs, feed it step reports,
 * and then decide how the run ends.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { TidyUpResult } from './run-tidy-up.ts';
import { openTidyUp } from './tidy-up-dialog.tsx';
import type { TidyUpPlan } from './tidy-up-plan.ts';
import { type StepId, stepOf } from './tidy-up-steps.ts';

// The tests share one document, and a dialog left behind would be found by the next test's
// `isOpen`.
afterEach(() => document.body.replaceChildren());

function open(endRoom?: () => Promise<void>) {
  const run = vi.fn<TidyUpPlan['run']>();
  const ended = Promise.withResolvers<TidyUpResult>();
  run.mockReturnValue(ended.promise);
  const said: string[] = [];
  const steps = { creator: true, account: false, files: false };
  openTidyUp({ document, plan: { steps, run }, endRoom, say: ({ text }) => void said.push(text) });
  return {
    run,
    said,
    ended,
    // Calls the `progress` callback that the dialog handed to `run`, so it has an effect only
    // after the start button was clicked.
    reports: (id: StepId) =>
      run.mock.calls[0]?.[0]?.progress?.({ ...stepOf(id), found: 0, answers: [], unfinished: [] }),
    isOpen: () => document.querySelector('dialog') !== null,
  };
}

const button = (name: string) => page.getByRole('button', { name, exact: true });

test('once the room is left, the person need not wait for the rest', async () => {
  const { reports, ended, said, isOpen } = open();
  await button('Leave and tidy up').click();
  await userEvent.keyboard('{Escape}');
  // Before the 'tabs' step has reported, Escape must not close the dialog and there is no Close
  // button.
  expect([isOpen(), button('Close').elements()]).toEqual([true, []]);
  reports('tabs');
  await button('Close').click();
  expect(isOpen()).toBe(false);
  ended.resolve({ steps: [], remaining: [], localRetained: 'A relay was silent.' });
  await expect
    .poll(() => said)
    .toEqual(['A relay was silent. This device goes on with it by itself while Quendle is open.']);
});

test('a person who may end the room chooses whether it ends first', async () => {
  // The rejected run below is logged with `console.warn`; this keeps that one expected warning out
  // of the output.
  vi.spyOn(console, 'warn').mockReturnValueOnce();
  const endRoom = async () => {};
  const { run, ended } = open(endRoom);
  const firstStep = () => document.querySelector('#tidyUpSteps > li')?.getAttribute('data-step');
  expect(firstStep()).toBe('tabs');
  await page.getByRole('checkbox').click();
  expect(firstStep()).toBe('end');
  await button('Leave and tidy up').click();
  expect(run.mock.calls[0]?.[0]?.endRoom).toBe(endRoom);
  ended.reject(new Error('no relay took it'));
  await expect.element(page.getByText('The tidy-up stopped: no relay took it.')).toBeVisible();
  // The summary of a failed run has no `isDone`, so the focused button reads 'Close' and not
  // 'Done'.
  expect(document.activeElement?.textContent).toBe('Close');
});
