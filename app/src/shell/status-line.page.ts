import { expect, test } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createStatusLine, type Status } from './status-line.ts';

test('the gravest of what lasts is said whenever nothing else is, until it ends', async () => {
  const element = document.createElement('p');
  const clock = createFakeClock();
  const show = createStatusLine(element, clock);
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
});
