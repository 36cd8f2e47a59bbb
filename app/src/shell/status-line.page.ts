import { expect, test } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import '../../../web/styles/components.css';
import '../../../web/styles/shell.css';
import { createStatusLine, type Status } from './status-line.ts';

test('the gravest of what lasts is said whenever nothing else is, until it ends', async () => {
  const element = document.createElement('p');
  const clock = createFakeClock();
  const show = createStatusLine(element, clock, () => {});
  const said = (status: Status) => {
    show(status);
    return element.textContent;
  };
  expect(said({ kind: 'problem', text: 'no space', lasts: 'space' })).toBe('no space');
  expect(said({ kind: 'problem', text: 'not saved', lasts: 'history' })).toBe('no space');
  expect(said({ kind: 'done', text: 'Copied.' })).toBe('Copied.');
  await clock.pass(8000);
  expect(element.textContent).toBe('no space');
  expect(said({ kind: 'problem', text: '', lasts: 'space' })).toBe('not saved');
  expect(said({ kind: 'problem', text: '', lasts: 'history' })).toBe('');

  // what it was about is over, and something else may stand there by then
  const over = { kind: 'done', text: '', insteadOf: 'Waiting for Jonas.' } as const;
  said({ kind: 'done', text: 'Waiting for Jonas.' });
  expect(said(over)).toBe('');
  said({ kind: 'problem', text: 'no space' });
  expect(said(over)).toBe('no space');
});

test('nothing moves for a note that goes again; a problem has a line of its own', async () => {
  document.body.innerHTML = `<main class="main-pane" style="height: 400px"><p class="status"></p><section class="start">Hello</section></main>`;
  const [status, start] = document.querySelectorAll<HTMLElement>('.status, .start');
  if (!status || !start) throw new Error('There is no page');
  const clock = createFakeClock();
  const show = createStatusLine(status, clock, () => {});
  const top = start.getBoundingClientRect().top;
  show({ kind: 'done', text: 'Signed in.' });
  expect(status.getBoundingClientRect().height).toBeGreaterThan(0);
  expect(start.getBoundingClientRect().top).toBe(top);
  await clock.pass(8000);
  expect(status.checkVisibility()).toBe(false);
  show({ kind: 'problem', text: 'no space' });
  expect(start.getBoundingClientRect().top).toBeGreaterThan(top);
});
