/*
 * Tests the table, the calendar and the filter of the board in a real browser, where layout, focus
 * and scrolling can be measured. Each test builds its own board with showFestival, adds cards
 * through dispatch where it needs more, and then works the page by roles and labels as a person
 * would. Several also run axe over what is drawn and expect no violations.
 */
import 'axe-core';
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '../../../../web/styles/board-tools.css';
import { systemClock } from '../../../../lib/flow/clock.ts';
import { localDateText } from '../../words/dates.ts';
import { ANN, BEN, showTestBoard } from '../board-fixture.ts';

/**
 * The import above is for its effect: axe-core puts itself on the window, and the cast gives it
 * its type.
 */
const { axe } = window as unknown as { readonly axe: typeof import('axe-core') };

async function problems(element: Element) {
  // half faded in, nothing can be read
  for (const animation of element.getAnimations()) animation.finish();
  // Only the ids of the broken rules are kept, so that a failed comparison with [] names them.
  return (await axe.run(element)).violations.map(({ id }) => id);
}

/**
 * Three cards, one in each column: Soup is due today, Lanterns has no date, and Poster is finished
 * with a date long past. The board's clock and `today` come from the same nowMs, so they agree on
 * the day. The viewport is set each time, since one test makes it narrower.
 */
async function showFestival(nowMs = Date.now()) {
  await page.viewport(900, 640);
  const board = showTestBoard({ clock: { ...systemClock, nowMs: () => nowMs } });
  const { ann, root } = board;
  const today = localDateText(new Date(nowMs));
  const { id: lights = '' } = await ann.dispatch({ type: 'addLabel', name: 'Lights', color: 'blue' });
  for (const input of [
    { title: 'Soup', status: 'todo', dueDate: today, assignees: [BEN] },
    { title: 'Lanterns', status: 'doing', labels: [lights], assignees: [ANN, BEN] },
    { title: 'Poster', status: 'done', dueDate: '2020-02-29' },
  ]) {
    // Awaited one by one, so that the cards are made in the order of the list.
    await ann.dispatch({ type: 'createRecord', input });
  }
  return {
    ...board,
    today,
    // Read anew from the page at each call, as one array of cell texts per row.
    rows: () => [...root.querySelectorAll('tbody tr')].map((row) => [...row.children].map((cell) => cell.textContent)),
  };
}

test('the same cards stand in a table, in the chosen order, and follow the board', async () => {
  const { inside, rows, ben, root } = await showFestival();
  await inside.getByRole('button', { name: 'Table view' }).click();
  expect(rows()).toEqual([
    ['Soup', 'To do', 'Ben', 'None', 'Today', 'None'],
    ['Lanterns', 'Doing', 'Ann, Ben', 'Lights', 'Set due date', 'None'],
    ['Poster', 'Done', 'Unassigned', 'None', 'Sat 29 Feb', 'None'],
  ]);
  await inside.getByLabelText('Sort cards').selectOptions('Due date');
  // The earliest date comes first, and Lanterns, which has none, last.
  expect(rows().map(([title]) => title)).toEqual(['Poster', 'Soup', 'Lanterns']);
  expect(await problems(root)).toEqual([]);

  const poster = inside.getByRole('button', { name: 'Poster', exact: true });
  (poster.element() as HTMLElement).focus();
  const id = ben.snapshot().records.find(({ title }) => title === 'Poster')?.id ?? '';
  // Ben takes the date away while the button of Poster has the focus here. Two cards are then
  // without a date, and these keep the order of the board: Lanterns in Doing, then Poster in Done.
  // Poster moves from the first row to the last.
  await ben.dispatch({ type: 'updateRecordFields', id, patch: { dueDate: null } });
  // Polled, as the table may follow a little after the dispatch has ended.
  await expect.poll(() => rows().map(([title]) => title)).toEqual(['Soup', 'Lanterns', 'Poster']);
  // The row has moved, yet its button must keep the focus, or the Enter below would open nothing.
  await expect.element(poster).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  expect(window.location.hash).toContain(id);
});

test('of a long table, the rows in sight are drawn, and the card that has the focus', async () => {
  const { inside, rows, root, ann } = await showFestival();
  // The chairs are finished cards and so stand after the three others: 403 in all, with Chair 400
  // at the end.
  for (let count = 1; count <= 400; count++) {
    await ann.dispatch({ type: 'createRecord', input: { title: `Chair ${count}`, status: 'done' } });
  }
  await inside.getByRole('button', { name: 'Table view' }).click();
  const lastChair = inside.getByRole('button', { name: 'Chair 400', exact: true });
  const area = root.querySelector('.cards-scroll') as HTMLElement;
  await expect.element(inside.getByRole('button', { name: 'Soup', exact: true })).toBeVisible();
  expect(rows().length).toBeLessThan(200);
  expect(lastChair.query()).toBeNull();
  expect(await problems(root)).toEqual([]);
  // Taken before the scroll and compared after it. The height may change as other rows are drawn,
  // but by less than the visible part of the area, so that the scrollbar does not jump far.
  const height = area.scrollHeight;
  area.scrollTop = height;
  await expect.element(lastChair).toBeInViewport();
  expect(Math.abs(area.scrollHeight - height)).toBeLessThan(area.clientHeight);

  // the title takes the card to the top, and others are in its place
  await inside.getByLabelText('Sort cards').selectOptions('Title');
  area.scrollTop = 0;
  const first = inside.getByRole('button', { name: 'Chair 1', exact: true });
  (first.element() as HTMLElement).focus();
  const id = ann.snapshot().records.find(({ title }) => title === 'Chair 1')?.id ?? '';
  // “Table” sorts after the chairs, Lanterns, Poster and Soup, so the focused card goes from the
  // first of 403 rows to the last. It is far out of sight there and must still be drawn to keep
  // the focus.
  await ann.dispatch({ type: 'updateRecordFields', id, patch: { title: 'Table' } });
  await expect.element(inside.getByRole('button', { name: 'Table', exact: true })).toHaveFocus();
});

test('End leads to the last card of a long table, however long the titles are', async () => {
  const { inside, root, ann } = await showFestival();
  // Long titles, so that the test does not rest on rows of one short line.
  const words = 'that somebody has to bring from the cellar of the town hall before the orchestra comes '.repeat(3);
  for (let count = 1; count <= 401; count++) {
    await ann.dispatch({ type: 'createRecord', input: { title: `Chair ${count} ${words}`, status: 'done' } });
  }
  await inside.getByRole('button', { name: 'Table view' }).click();
  const area = root.querySelector('.cards-scroll') as HTMLElement;
  // The key scrolls the area only if the focus is in it.
  area.focus();
  await userEvent.keyboard('{End}');
  await expect.element(inside.getByRole('button', { name: /^Chair 401 / })).toBeInViewport();
});

test('the month shows what is due, and what has no date', async () => {
  const { inside, root, today } = await showFestival();
  await inside.getByRole('button', { name: 'Calendar view' }).click();
  // Gives the time element of the first day that contains the title, or undefined if the month
  // shown has no such day.
  const dayOf = (title: string) =>
    [...root.querySelectorAll('.day')].find(({ textContent }) => textContent.includes(title))?.querySelector('time');
  expect(dayOf('Soup')?.dateTime).toBe(today);
  // Only Lanterns is counted: Poster has a date, though in another month.
  await expect.element(inside.getByRole('region', { name: 'No due date (1)' })).toHaveTextContent('Lanterns');
  expect(await problems(root)).toEqual([]);

  await inside.getByRole('button', { name: 'Next month' }).click();
  expect(dayOf('Soup')).toBeUndefined();
  // Changing the month leads the focus to its heading.
  expect(document.activeElement?.id).toBe('board-month');
  await inside.getByRole('button', { name: 'This month' }).click();
  expect(dayOf('Soup')?.dateTime).toBe(today);

  // too narrow for seven columns
  await page.viewport(500, 640);
  await expect.element(inside.getByRole('region', { name: 'Monthly agenda' })).toHaveTextContent('Soup');
  await expect.element(inside.getByRole('region', { name: 'Monthly agenda' })).not.toHaveTextContent('Lanterns');
});

test('a full day makes its week higher, and each of its cards keeps a line of its own', async () => {
  // A fixed day at noon local time, so that the 19th is yesterday and lies in the same month.
  const { inside, root, ann, today } = await showFestival(new Date(2027, 0, 20, 12).getTime());
  await ann.dispatch({ type: 'createRecord', input: { title: 'Flyer', status: 'todo', dueDate: '2027-01-19' } });
  const name = 'Ask the whole orchestra whether they can play until ten';
  // 21 cards with one long title, the last of them finished. With Soup, which is also due today,
  // the day has 22.
  for (const status of [...Array(20).fill('todo'), 'done']) {
    await ann.dispatch({ type: 'createRecord', input: { title: name, status, dueDate: today } });
  }
  // With Lanterns these make 31 cards without a date, more than the 12 up to which that list
  // begins open.
  for (let count = 0; count < 30; count++) {
    await ann.dispatch({ type: 'createRecord', input: { title: `Chair ${count}`, status: 'todo' } });
  }
  await inside.getByRole('button', { name: 'Calendar view' }).click();
  const month = root.querySelector('.month') as HTMLElement;
  const days = [...month.querySelectorAll<HTMLElement>('.day')];
  const day = days.find((each) => each.querySelector('[aria-current]')) as HTMLElement;
  const cards = [...day.querySelectorAll('button')].map((card) => card.getBoundingClientRect());
  const around = day.getBoundingClientRect();
  expect(cards).toHaveLength(22);
  // Each card must begin at or below the end of the one before. The first has none before it, as
  // cards[-1] is undefined, and is measured against the top of the day.
  for (const [place, { top, bottom, left, right, height }] of cards.entries()) {
    expect(top).toBeGreaterThanOrEqual(cards[place - 1]?.bottom ?? around.top);
    expect([bottom <= around.bottom, left >= around.left, right <= around.right]).toEqual([true, true, true]);
    // Soup has a short title and the others a long one, so equal heights show that long titles do
    // not wrap.
    expect(height).toBe(cards[0]?.height);
  }
  // Equal widths mean that nothing sticks out sideways.
  expect(month.scrollWidth).toBe(month.clientWidth);
  expect([...day.querySelectorAll('button')].at(-1)?.ariaDescription).toBe('Done');
  // Due on the 19th, one day before today, and not in a finished column.
  expect(inside.getByRole('button', { name: 'Flyer' }).element().ariaDescription).toBe('Overdue');

  // the many without a date leave the month its room until the person asks for them
  const chair = inside.getByRole('button', { name: 'Chair 7' });
  // The button is there inside the folded details, but a search by role passes over what is
  // hidden. Of the chairs 0 to 29, only one has a name that contains “Chair 7”.
  await expect.element(chair).not.toBeInTheDocument();
  await inside.getByText('No due date (31)').click();
  await expect.element(chair).toBeVisible();
  const undated = root.querySelector('.no-date') as HTMLElement;
  expect(undated.scrollWidth).toBe(undated.clientWidth);
  expect(await problems(root)).toEqual([]);
});

test('a filter leaves some cards in all views, until it is cleared', async () => {
  const { inside, columns, rows } = await showFestival();
  const filter = inside.getByRole('button', { name: 'Filter cards' });
  await filter.click();
  const dialog = page.getByRole('dialog', { name: 'Filter cards' });
  expect(await problems(dialog.element())).toEqual([]);
  // Ben has Soup and Lanterns, and of these only Lanterns is without a date. The word is found in
  // the name of its label, in whatever case it is typed.
  await dialog.getByLabelText('Ben').click();
  await dialog.getByLabelText('No due date').click();
  await dialog.getByLabelText('Search title').fill('LIGHTS');
  // The focus is still in the search field, so Enter sends the form.
  await userEvent.keyboard('{Enter}');
  expect(columns()).toEqual(['To do', 'Doing Lanterns', 'Done']);
  await expect.element(inside.getByText('1 matching card')).toBeVisible();
  await expect.element(filter).toHaveFocus();
  await inside.getByRole('button', { name: 'Table view' }).click();
  expect(rows().map(([title]) => title)).toEqual(['Lanterns']);

  await filter.click();
  // A sheet opened again begins with the filter in use, and Escape leaves that filter as it is.
  await expect.element(dialog.getByLabelText('Ben')).toBeChecked();
  await userEvent.keyboard('{Escape}');
  await inside.getByRole('button', { name: 'Clear filters' }).click();
  expect(rows()).toHaveLength(3);
  // Clearing from the line above the cards leads the focus to the filter button too, as both ways
  // use filterCards.
  await expect.element(filter).toHaveFocus();
});
