import { expect, test } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createStatusLine } from './status-line.ts';

test('a lasting problem comes back whenever nothing else is said, until it is over', async () => {
  const element = document.createElement('p');
  const clock = createFakeClock();
  const show = createStatusLine(element, clock);
  const look = () => [element.className, element.textContent];
  show({ kind: 'problem', text: 'Wrong clock.', lasts: true });
  show({ kind: 'problem', text: 'Full disk.', lasts: true });
  show({ kind: 'done', text: 'Copied.' });
  expect(look()).toEqual(['done', 'Copied.']);
  await clock.pass(8_000);
  expect(look()).toEqual(['problem', 'Full disk.']);
  show({ kind: 'done', text: '', ends: 'Full disk.' });
  expect(look()).toEqual(['problem', 'Wrong clock.']);
  show({ kind: 'done', text: '', ends: 'Wrong clock.' });
  expect(look()).toEqual(['done', '']);
});
