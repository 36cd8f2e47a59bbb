import { beforeEach, expect, test, vi } from 'vitest';
import { type Locator, page, userEvent } from 'vitest/browser';
import { NoRelayReachedError } from '../../../../lib/nostr/relay-publisher.ts';
import { createNewRoomSheet, type NewRoomSheetNeeds, type NewRoomValues } from './new-room-sheet.tsx';
import { lifetimeSeconds, willSelfDestruct } from './room-lifetime.ts';

const NOW = new Date(2026, 2, 10, 12).getTime() / 1000;

beforeEach(() => {
  document.body.innerHTML = '<button id="newRoom">New</button>';
});

function openSheet(start: NewRoomSheetNeeds['start'], needsName = false, hasNode = false) {
  const seconds = { now: NOW, listen: () => () => {} };
  const open = createNewRoomSheet({ document, needsName: () => needsName, hasNode: () => hasNode, seconds, start });
  document.getElementById('newRoom')?.focus();
  open();
  return { open, isOpen: () => document.querySelector('#newRoomDialog[open]') !== null };
}

const button = () => document.getElementById('create') as HTMLButtonElement;
const focusedId = () => document.activeElement?.id;

test('a person without a name is asked for one before the room starts', async () => {
  const start = vi.fn(async () => null);
  const { isOpen } = openSheet(start, true);
  expect(focusedId()).toBe('roomName');
  await userEvent.click(page.getByRole('switch', { name: 'Ask me before anyone joins' }));
  await expect.element(page.getByText('You let each person in yourself')).toBeVisible();
  await userEvent.fill(page.getByLabelText('Room name'), 'Choir');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByText('Type the name people here will see.')).toBeVisible();
  expect([start.mock.calls.length, focusedId()]).toEqual([0, 'newRoomYourName']);

  await userEvent.keyboard(' Ann {Enter}');
  await expect.poll(isOpen).toBe(false);
  expect(start).toHaveBeenCalledExactlyOnceWith(
    { roomName: 'Choir', yourName: 'Ann', asks: true, onNode: false, lifetime: expect.objectContaining({ ends: '0' }) },
    expect.any(AbortSignal),
    expect.any(Function),
  );
});

test('A room ends when the person says, and lasts at least a minute', async () => {
  const start = vi.fn(async (_values: NewRoomValues): Promise<string | null> => null);
  const { isOpen } = openSheet(start);
  const hint = page.getByText('A conference room.');
  await expect.element(hint).not.toBeInTheDocument();
  await page.getByLabelText('Ends').selectOptions('Choose a duration');
  await expect.element(hint).toBeVisible();
  await expect
    .element(page.getByText('Self-destructs Tue 10 Mar, 14:00 (0 days, 2 hours, 0 minutes from creation).'))
    .toBeVisible();

  const [days, hours] = ['Days', 'Hours'].map((name) => page.getByRole('slider', { name }));
  await days?.fill('30');
  await expect.element(page.getByText('(30 days, 0 hours, 0 minutes from creation)')).toBeVisible();
  await expect.element(hours as Locator).toBeDisabled();
  await days?.fill('0');
  await expect.element(page.getByText('Choose at least one minute.')).toBeVisible();
  await userEvent.click(button());
  await expect.element(page.getByRole('alert')).toHaveTextContent('Choose at least one minute for the room lifetime.');
  expect(start).not.toHaveBeenCalled();
  // a room that asks has no end, so that nothing is wrong with it
  const asks = page.getByRole('switch', { name: 'Ask me before anyone joins' });
  await asks.click();
  start.mockResolvedValueOnce('No relay answers.');
  await userEvent.click(button());
  await expect.element(page.getByRole('alert')).toHaveTextContent('No relay answers.');
  await asks.click();
  start.mockClear();

  await hours?.fill('5');
  await page.getByLabelText('When it ends').selectOptions('Keep it read-only');
  await expect.element(page.getByText('Ends Tue 10 Mar, 17:00')).toBeVisible();
  await userEvent.click(button());
  await expect.poll(isOpen).toBe(false);
  expect(start.mock.calls.map(([{ lifetime }]) => [lifetimeSeconds(lifetime), willSelfDestruct(lifetime)])).toEqual([
    [5 * 3600, false],
  ]);
});

test('People with a home node read what a room there is like, and others see nothing of it', async () => {
  const start = vi.fn(async (_values: NewRoomValues): Promise<string | null> => null);
  const onNode = page.getByRole('switch', { name: 'Host on my node' });
  const { isOpen } = openSheet(start);
  await expect.element(onNode).not.toBeInTheDocument();
  await userEvent.click(button());
  await expect.poll(isOpen).toBe(false);

  openSheet(start, false, true);
  await expect.element(onNode).toBeChecked();
  const hint = page.getByText('files are off, and the room self-destructs when closed');
  await expect.element(hint).toBeVisible();
  const asks = page.getByRole('switch', { name: 'Ask me before anyone joins' });
  await expect.element(asks).toBeDisabled();
  await onNode.click();
  await expect.element(hint).not.toBeInTheDocument();
  await expect.element(asks).toBeEnabled();
  await onNode.click();
  await userEvent.click(button());
  await expect.poll(isOpen).toBe(false);
  expect(start.mock.calls.map(([values]) => values.onNode)).toEqual([false, true]);
});

test('A room that could not start says why and can be tried again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const answers = [
    async () => 'The room you are in is still busy. Wait a moment, then try again.',
    () => Promise.reject(new NoRelayReachedError('no relay could be reached in time (wss://a.example/: closed)')),
    () => Promise.reject(new Error('storage is full')),
    async () => null,
  ];
  const start = vi.fn(async () => (answers.shift() as () => Promise<string | null>)());
  const { open, isOpen } = openSheet(start);
  await userEvent.keyboard('Choir');
  for (const text of [
    'The room you are in is still busy. Wait a moment, then try again.',
    'Could not reach the network. Check your connection and try again.',
    'Something went wrong. Try again.',
  ]) {
    await userEvent.click(button());
    await expect.element(page.getByRole('alert')).toHaveTextContent(text);
    expect([button().disabled, button().textContent, focusedId()]).toEqual([false, 'Start a room', 'create']);
  }
  await userEvent.keyboard('{Enter}');
  await expect.poll(isOpen).toBe(false);
  open();
  await expect.element(page.getByLabelText('Room name')).toHaveValue('');
});

test('A finished room leaves no choice behind; one that could not start keeps its own', async () => {
  const problem = 'The room you are in is still busy. Wait a moment, then try again.';
  const start = vi.fn(async (): Promise<string | null> => null).mockResolvedValueOnce(problem);
  const { open, isOpen } = openSheet(start);
  const [name, ends, asks] = [
    page.getByLabelText('Room name'),
    page.getByLabelText('Ends', { exact: true }),
    page.getByRole('switch', { name: 'Ask me before anyone joins' }),
  ];
  await name.fill('Choir');
  await ends.selectOptions('After 1 day');
  await userEvent.click(button());
  await expect.element(page.getByRole('alert')).toHaveTextContent(problem);
  await userEvent.keyboard('{Escape}');
  await expect.poll(isOpen).toBe(false);

  open();
  await expect.element(name).toHaveValue('Choir');
  await expect.element(ends).toHaveDisplayValue('After 1 day');
  await userEvent.click(button());
  await expect.poll(isOpen).toBe(false);

  open();
  await expect.element(name).toHaveValue('');
  await expect.element(ends).toHaveDisplayValue('Never');
  await asks.click();
  await userEvent.click(button());
  await expect.poll(isOpen).toBe(false);
  open();
  await expect.element(asks).not.toBeChecked();
});

test('Closing the sheet calls off a room that is starting, and keeps its name', async () => {
  const start = vi.fn((_, signal: AbortSignal) => {
    return new Promise<null>((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)));
  });
  const { open, isOpen } = openSheet(start);
  await userEvent.keyboard('Choir{Enter}');
  await expect.element(page.getByRole('button', { name: 'Starting…' })).toBeDisabled();
  await userEvent.keyboard('{Enter}{Escape}');
  await expect.poll(focusedId).toBe('newRoom');
  expect([isOpen(), start.mock.calls.length, start.mock.calls[0]?.[1].aborted]).toEqual([false, 1, true]);

  open();
  await expect.element(page.getByLabelText('Room name')).toHaveValue('Choir');
  expect([button().disabled, document.querySelector('#createError')]).toEqual([false, null]);
});
