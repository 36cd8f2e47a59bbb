import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { createLife } from '../../../../lib/flow/life.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import type { Conversation } from '../conversation.ts';
import type { Outbox } from './outbox.ts';
import type { PendingRecord } from './pending-message.ts';
import { showUnsent } from './show-unsent.ts';

const clock = createFakeClock();
const seconds = clock.nowMs() / 1000;

const record = (id: string, change: Partial<PendingRecord>): PendingRecord => ({
  id,
  channel: 'Chat',
  text: `text of ${id}`,
  files: [],
  durable: true,
  editable: true,
  event: { id, pubkey: '', created_at: seconds, kind: 1460, tags: [], content: '', sig: '' },
  state: 'waiting',
  holdUntil: 0,
  retryAt: null,
  reason: null,
  acknowledged: false,
  renewing: false,
  uploading: false,
  ...change,
});

test('Unsent messages say how they stand and offer what can be done', async () => {
  const element = document.body.appendChild(document.createElement('div'));
  const records = [
    record('held', { state: 'holding', holdUntil: clock.nowMs() + 10_000 }),
    record('new', { state: 'sending' }),
    record('quiet', { state: 'sending' }),
    record('offline', {}),
    record('maybe out', { state: 'unknown', retryAt: clock.nowMs() + 5_000 }),
    record('given up', { state: 'unknown' }),
    record('refused', { state: 'refused', editable: false }),
    record('old', { event: { ...record('', {}).event, created_at: seconds - 86_400 } }),
    record('moved', { state: 'moved' }),
  ];
  const outbox = {
    messages: () => records,
    onChange: () => () => {},
    retry: vi.fn(async () => {}),
    discard: vi.fn(async () => false).mockRejectedValueOnce(new Error('The storage is full.')),
  };
  const secondsUntil = (eventId: string) => (eventId === 'quiet' ? 301 : null);
  const editPending = vi.fn(async () => {});
  const say = vi.fn();
  const shown = createLife();
  const open = {
    conversation: { name: 'Chat', connection: { secondsUntil } } as Conversation,
    outbox: outbox as unknown as Outbox,
    editPending,
    say,
  };
  const diagnose = vi.fn();
  showUnsent({ element, clock, open, diagnose }, shown);
  const rows = () =>
    [...element.querySelectorAll('li')].map((row) => [
      row.querySelector('.unsent-status')?.textContent,
      [...row.querySelectorAll('button')].map((button) => button.textContent).join(' '),
    ]);
  expect(rows()).toEqual([
    ['Sending in 10 s', 'Undo'],
    ['Sending…', ''],
    ['Waiting for this quiet room’s next slot, within 6 minutes…', ''],
    ['Waiting for a connection', 'Edit Delete'],
    ['No answer yet. Trying again soon.', 'Retry Delete'],
    ['No answer. It may not have been sent.', 'Retry Delete Run diagnostics'],
    ['Not sent: no relay accepted it.', 'Retry Delete Run diagnostics'],
    ['Not sent for more than a day. Send it now?', 'Retry Edit Delete'],
    ['Not sent: this conversation has moved on. Copy the text to send it again.', 'Edit Delete'],
  ]);
  await clock.pass(1_000);
  expect(rows()[0]).toEqual(['Sending in 9 s', 'Undo']);

  const press = (name: string) => page.getByRole('button', { name }).first().click();
  await press('Undo');
  expect(editPending).toHaveBeenCalledWith('held');
  await press('Retry');
  expect(outbox.retry).toHaveBeenCalledWith('maybe out');
  await press('Run diagnostics');
  expect(diagnose).toHaveBeenCalledOnce();
  await press('Delete');
  await expect.poll(() => say.mock.lastCall).toEqual([{ kind: 'problem', text: 'The storage is full.' }]);

  // another window has begun to send it
  await press('Delete');
  await expect.poll(() => say.mock.lastCall).toMatchObject([{ text: expect.stringMatching(/^Another window/) }]);

  await shown.close();
  expect(element.childElementCount).toBe(0);
});

test('In the last minute of a room that destroys itself, what waits is said not to go any more', async () => {
  const element = document.body.appendChild(document.createElement('div'));
  const records = [
    record('offline', {}),
    record('maybe out', { state: 'unknown' }),
    record('new', { state: 'sending' }),
  ];
  const outbox = { messages: () => records, onChange: () => () => {} } as unknown as Outbox;
  const conversation = { name: 'Chat', connection: {} } as Conversation;
  const open = { conversation, outbox, editPending: async () => {}, say() {} };
  const shown = createLife();
  const destructsAt = clock.nowMs() / 1000 + 62;
  showUnsent({ element, clock, open, destructsAt, diagnose() {} }, shown);
  const statuses = () => [...element.querySelectorAll('.unsent-status')].map(({ textContent }) => textContent);
  const [waiting, ...others] = statuses();
  expect(waiting).toBe('Waiting for a connection');
  await clock.pass(2000);
  expect(statuses()).toEqual(['Will not be sent: the room is self-destructing', ...others]);
  await shown.close();
});
