import { afterEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { ANN, createSpokenConversation, MAX, said } from '../log/log-fixture.ts';
import { createSearchDialog } from './conversation-search-dialog.tsx';

afterEach(() => document.body.replaceChildren());

test('what is found is reached and opened with the keys alone, and the next search begins anew', async () => {
  const dialog = () => document.querySelector('dialog');
  const { open, follow } = createSearchDialog(document, createFakeClock());
  open();
  expect(dialog()).toBeNull();

  const room = createSpokenConversation([said(ANN, 'Who brings the tea?', 1), said(MAX, 'Tea and biscuits', 2)]);
  room.keepPast([{ messages: [], since: 0, isKept: true, mayLackSome: false, next: null }]);
  const leadTo = vi.fn();
  const nameOf = (participant: string) => (participant === ANN ? 'Ann' : 'Max');
  const leave = follow({ title: 'Garden', participant: MAX, chat: room.searched, labels: () => nameOf, leadTo });
  open();
  await userEvent.keyboard('tea');
  const hits = () => [...document.querySelectorAll('dialog li')].map(({ textContent }) => textContent);
  expect(hits()).toEqual([expect.stringMatching(/^Max \(you\).*Tea and/), expect.stringMatching(/^Ann.*the tea/)]);
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{Enter}');
  expect(leadTo).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ key: expect.stringContaining(ANN) }));
  await expect.poll(dialog).toBeNull();

  open();
  expect([dialog()?.querySelector('input')?.value, hits()]).toEqual(['', []]);
  leave();
  expect(dialog()).toBeNull();
});
