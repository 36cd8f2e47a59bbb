import 'axe-core';
import { expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { nowSeconds, systemClock } from '../../../lib/flow/clock.ts';
import { PATIENCE_MS } from '../../../testing/patience.ts';
import { createTestNetwork, startTestBoards } from './app-fixture.ts';

/** The package has no other way out. */
const { axe } = window as unknown as { readonly axe: typeof import('axe-core') };

async function problems() {
  const { violations } = await axe.run('#app');
  return violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`));
}

const makes = async (name: string) => {
  await page.getByRole('link', { name: /^Create (a )?board$/ }).click();
  await page.getByLabelText('Board name').fill(name);
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('heading', { level: 1 })).toHaveTextContent(name);
};

test('a person makes boards, and finds them in the list and their cards in the search', async () => {
  const [onBoard, onBoards] = [vi.fn(), vi.fn()];
  const { inside, root } = await startTestBoards('ann makes boards', { onBoard, onBoards });
  await expect.element(inside.getByText('No boards on this device yet.')).toBeVisible();
  expect(await problems()).toEqual([]);

  await page.getByRole('link', { name: 'Create board' }).click();
  await expect.element(page.getByRole('heading', { name: 'Name your first board' })).toBeVisible();
  expect(await problems()).toEqual([]);
  await page.getByRole('link', { name: 'Back to boards' }).click();
  await makes('Summer party');
  await page.getByLabelText('Add a card to To do').fill('Borrow the lanterns');
  await userEvent.keyboard('{Enter}');
  expect(onBoard.mock.lastCall?.[0]).toMatchObject({ name: 'Summer party' });
  await page.getByRole('button', { name: 'All boards' }).click();
  await expect.poll(() => onBoard.mock.lastCall?.[0]).toBeNull();

  // the list tells boards apart by the second in which they were made
  const madeBy = nowSeconds(systemClock);
  await vi.waitUntil(() => nowSeconds(systemClock) > madeBy, { timeout: PATIENCE_MS });
  await makes('Garden');
  await page.getByRole('button', { name: 'All boards' }).click();
  await expect
    .poll(() => [...root.querySelectorAll('.board-list .row-title')].map((row) => row.textContent))
    .toEqual(['Garden', 'Summer party']);
  expect(onBoards.mock.lastCall?.[0]).toHaveLength(2);
  await page.getByRole('button', { name: 'Search' }).click();
  await userEvent.keyboard('lanterns');
  await expect.element(page.getByText('Summer party · To do')).toBeVisible();
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('heading', { name: 'Borrow the lanterns' })).toBeVisible();
});

test('a link that is cut short, and a board that is not here, say what to do', async () => {
  const { signOut } = await startTestBoards('ben', { invitation: 'https://boards.example/#abc' });
  await expect.element(page.getByRole('heading', { name: 'This invite link doesn’t work' })).toBeVisible();
  await page.getByRole('link', { name: 'Open Boards' }).click();
  window.location.hash = '#/b/unknown';
  await expect.element(page.getByRole('heading', { name: 'Board not on this device' })).toBeVisible();
  await signOut();
  await expect.element(page.getByRole('heading', { name: 'Board connection closed' })).toBeVisible();
});

test('words that are not saved keep the board in their window, and wait there for the next one', async () => {
  const network = createTestNetwork();
  const first = await startTestBoards('clara', {}, network);
  await makes('Choir');
  const second = await startTestBoards('clara', {}, network, window.location.hash);
  await first.inside.getByLabelText('Add a card to To do').fill('Half a card');
  await second.inside.getByRole('button', { name: 'Edit here' }).click();
  await expect.element(page.getByText('Finish or clear the unsaved work in the other tab')).toBeVisible();

  await expect.poll(() => first.holds.holds().drafts).toBe(false);
  await first.signOut();
  await expect.element(first.inside.getByLabelText('New card')).toHaveValue('Half a card');
  await expect.element(second.inside.getByLabelText('Add a card to To do')).toHaveValue('Half a card');
});

test('words that are not saved go along when the board moves to a window of its own', async () => {
  const network = createTestNetwork();
  const first = await startTestBoards('clea', {}, network);
  await makes('Choir');
  await first.inside.getByLabelText('Add a card to To do').fill('Half a card');
  await first.holds.settled();
  const second = await startTestBoards('clea', { isMoved: true }, network, window.location.hash);
  await expect.element(second.inside.getByLabelText('Add a card to To do')).toHaveValue('Half a card');
  await expect.element(first.inside.getByRole('button', { name: 'Edit here' })).toBeVisible();
  await expect.element(first.inside.getByText('Half a card')).not.toBeInTheDocument();
});

test('words on one board keep neither another board nor a link from opening', async () => {
  const network = createTestNetwork();
  const first = await startTestBoards('carla', {}, network);
  await makes('Choir');
  await first.inside.getByLabelText('Add a card to To do').fill('Half a card');
  await page.getByRole('button', { name: 'All boards' }).click();
  await makes('Garden');
  const second = await startTestBoards('carla', {}, network, window.location.hash);
  await second.inside.getByRole('button', { name: 'Edit here' }).click();
  await expect.element(second.inside.getByLabelText('Add a card to To do')).toBeVisible();
  await expect.poll(() => first.holds.holds().drafts).toBe(false);
});

test('a window takes the board when the person presses "Edit here" there, and the former one follows', async () => {
  const first = await startTestBoards('dora');
  await makes('Choir');
  const second = await startTestBoards('dora', {}, undefined, window.location.hash);
  await second.inside.getByRole('button', { name: 'Edit here' }).click();
  await second.inside.getByLabelText('Add a card to To do').fill('Tea');
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => first.root.textContent).toContain('Tea');
  await expect.element(first.inside.getByRole('button', { name: 'Edit here' })).toBeVisible();
});

test('a person who goes to another screen while a board is being looked for stays there', async () => {
  await startTestBoards('eva');
  await makes('Choir');
  const address = window.location.hash;
  await page.getByRole('button', { name: 'All boards' }).click();
  await expect.element(page.getByRole('link', { name: /^Create (a )?board$/ })).toBeVisible();

  const { promise, resolve } = Promise.withResolvers<LockManagerSnapshot>();
  const asked = vi.spyOn(navigator.locks, 'query').mockReturnValue(promise);
  onTestFinished(() => asked.mockRestore());
  window.location.hash = address;
  await expect.poll(() => asked.mock.calls.length).toBeGreaterThan(0);
  window.location.hash = '#/new';
  await expect.element(page.getByLabelText('Board name')).toBeVisible();
  resolve({ held: [], pending: [] });
  await new Promise((done) => setTimeout(done));
  expect(page.getByLabelText('Board name').query()).not.toBeNull();
});

test('the person stays on their board when they turn back before the list has been read', async () => {
  const onBoards = vi.fn();
  await startTestBoards('ben turns back', { onBoards });
  await makes('Garden');
  const address = window.location.hash;
  const looks = onBoards.mock.calls.length;
  const left = new Promise((done) => window.addEventListener('hashchange', done, { once: true }));
  window.location.hash = '#/';
  await left;
  window.location.hash = address;
  await expect.poll(() => onBoards.mock.calls.length).toBeGreaterThan(looks);
  await expect.element(page.getByLabelText('Add a card to To do')).toBeVisible();
});

test('an open card names the window, has a link to send, and its search leads to what is beside the board', async () => {
  const copied = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue();
  onTestFinished(() => copied.mockRestore());
  const openAccount = vi.fn();
  await startTestBoards('ann sends a card', { openAccount });
  await makes('Garden');
  expect(document.title).toBe('Garden · Plosket');
  await page.getByLabelText('Add a card to To do').fill('Sow the beans');
  await userEvent.keyboard('{Enter}');
  await page.getByRole('link', { name: 'Sow the beans' }).click();
  await expect.poll(() => document.title).toBe('Sow the beans · Garden · Plosket');

  await page.getByRole('button', { name: 'More card actions' }).click();
  await page.getByRole('menuitem', { name: 'Copy link' }).click();
  const link = `https://boards.example/j/plosket/${window.location.hash}`;
  await expect.poll(() => copied.mock.lastCall?.[0]).toBe(link);

  await userEvent.keyboard('{Escape}{Control>}k{/Control}sync');
  await expect.element(page.getByRole('option', { name: 'Sync and storage' })).toBeVisible();
  await page.getByRole('combobox').fill('account');
  await userEvent.keyboard('{Enter}');
  expect(openAccount).toHaveBeenCalledOnce();
  await userEvent.keyboard('{Control>}k{/Control}create a board');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByLabelText('Board name')).toBeVisible();
  expect(document.title).toBe('New board · Plosket');
});
