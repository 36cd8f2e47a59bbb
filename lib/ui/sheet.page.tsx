/*
 * Opens sheets in a real browser and checks how they close, where the focus goes, what happens to
 * running work, and how they behave when stacked, redrawn or shown at the side. Each test starts
 * from a fresh page with a button and a small menu. `open` supplies a default view and options
 * that a test can replace, `leave` acts as a person would to get out, and `sheets` lists the
 * dialogs that are still in the page.
 */
import { beforeEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { runAttempt } from '../flow/attempt.ts';
import { createLife } from '../flow/life.ts';
import { openSheet, type SheetOptions } from './sheet.ts';
import { SheetPage } from './sheet-page.tsx';

beforeEach(() => {
  // Far taller than a window, so that a focus that scrolls to its element would be noticed.
  document.body.innerHTML = `
    <main style="height: 9000px">
      <button id="opener">Details</button>
      <button id="menuButton" popovertarget="menu">+</button>
      <div id="menu" popover><button id="item">New room</button></div>
    </main>`;
});

const open = (id = 'sheet', options: Partial<SheetOptions> = {}) =>
  openSheet(document, {
    id,
    label: `${id}Title`,
    view: ({ close }) => (
      <form method="dialog">
        <h2 id={`${id}Title`}>{id}</h2>
        <input aria-label="Name" />
        <button type="button" onClick={() => close()}>
          Close
        </button>
      </form>
    ),
    ...options,
  });

const sheets = () => [...document.querySelectorAll('dialog')].map(({ id }) => id);
const focused = () => document.activeElement?.id;
const leave = {
  escape: () => userEvent.keyboard('{Escape}'),
  // A point 20 pixels left of the uppermost dialog is on its backdrop. `force` is needed because
  // the dialog itself does not receive a click there.
  outside: () =>
    page
      .getByRole('dialog')
      .last()
      .click({ position: { x: -20, y: 5 }, force: true }),
  button: () => page.getByRole('button', { name: 'Close' }).click(),
  // Enter in the text field submits the form, and its method `dialog` closes the sheet.
  form: () => userEvent.keyboard('{Enter}'),
};

test('every way out removes the sheet from the page and returns the focus without scrolling', async () => {
  for (const way of Object.values(leave)) {
    document.getElementById('opener')?.focus();
    const sheet = open();
    await expect.element(page.getByRole('dialog', { name: 'sheet' })).toBeVisible();
    // The opener is at the top of the page, so returning the focus to it with scrolling would
    // change this value.
    document.documentElement.scrollTop = 5000;
    await way();
    await expect.poll(sheets).toEqual([]);
    expect([sheet.current(), focused(), document.documentElement.scrollTop]).toEqual([false, 'opener', 5000]);
  }
});

test('the focus returns to the button of the menu from which the sheet was opened', async () => {
  // The item is hidden with its menu once the sheet is open, so it cannot take the focus back. The
  // button that opened the menu gets it.
  document.getElementById('item')?.addEventListener('click', () => open());
  await page.getByRole('button', { name: '+' }).click();
  await page.getByRole('button', { name: 'New room' }).click();
  document.documentElement.scrollTop = 5000;
  await leave.escape();
  await expect.poll(focused).toBe('menuButton');
  expect(document.documentElement.scrollTop).toBe(5000);
});

test('the next screen can take the focus instead', () => {
  document.getElementById('opener')?.focus();
  open().close({ returnFocus: false });
  expect(document.activeElement).toBe(document.body);
});

test('typed text and awaited results are not lost by accident', async () => {
  open('below');
  // With `closerequest` Escape still closes the sheet, but a press outside does not.
  const sheet = open('form', { closedBy: 'closerequest' });
  await leave.outside();
  expect(sheets()).toEqual(['below', 'form']);

  const answer = Promise.withResolvers<string>();
  // Until the promise settles, neither Escape nor a press outside closes the sheet. Its result is
  // passed on.
  const saved = sheet.stayOpenFor(answer.promise);
  await leave.escape();
  await leave.outside();
  expect(sheets()).toEqual(['below', 'form']);
  answer.resolve('saved');
  expect(await saved).toBe('saved');
  await leave.escape();
  await expect.poll(sheets).toEqual(['below']);
});

test('a sheet closes with its room, and its running work ends', async () => {
  const room = createLife();
  const sheet = open('room', { life: room });
  // This step would wait for ever. The attempt can end, with `undefined`, only because the room
  // closes the sheet.
  const work = runAttempt(sheet, ({ step }) => step(new Promise(() => {})));
  await room.close();
  expect([sheets(), await work]).toEqual([[], undefined]);

  // A room that has already closed opens no sheet: the result is not current, and the page gets no
  // dialog.
  expect(open('room', { life: room }).current()).toBe(false);
  expect(sheets()).toEqual([]);
});

test('of two sheets the upper one closes first, and each is open only once', async () => {
  document.getElementById('opener')?.focus();
  const lower = open('lower');
  const upper = open('upper');
  // Opening an id that is open already gives back its sheet and adds no second dialog.
  expect([open('lower'), open('upper'), sheets()]).toEqual([lower, upper, ['lower', 'upper']]);
  await leave.outside();
  await expect.poll(sheets).toEqual(['lower']);
  // Closing the upper sheet returns the focus into the lower one, and closing that one returns it
  // to the page.
  await expect.element(page.getByLabelText('Name')).toHaveFocus();
  await leave.escape();
  await expect.poll(focused).toBe('opener');
});

test('a redraw keeps what the person has typed', async () => {
  let people = 1;
  const sheet = open('room', {
    focus: 'input',
    // The inner function reads `people` each time it is drawn, so a redraw shows the new number.
    view: () => () => (
      <>
        <button type="button">{people} here</button>
        <input />
      </>
    ),
  });
  await userEvent.keyboard('Garden');
  people = 2;
  sheet.redraw();
  await expect.element(page.getByRole('button', { name: '2 here' })).toBeVisible();
  // The field has no `value` from the view, so the text lives only in the element. It would be
  // lost if the redraw replaced that element.
  expect(document.querySelector('input')?.value).toBe('Garden');
});

test('at the side of a wide window the page stays usable, and in a small one the sheet covers it', async () => {
  await page.viewport(1000, 600);
  document.getElementById('opener')?.focus();
  const sheet = open('sheet', { atSide: true });
  // `:modal` matches a dialog that blocks the rest of the page, not one that is merely open.
  const isModal = () => sheet.dialog.matches(':modal');
  // The button lies outside the sheet. Here the press reaches it and takes the focus, and the
  // sheet stays open.
  await userEvent.click(page.getByRole('button', { name: 'Details' }));
  expect([sheet.current(), focused(), isModal()]).toEqual([true, 'opener', false]);
  // The same sheet changes its kind when the width crosses the limit, in both directions, without
  // being closed.
  await page.viewport(600, 600);
  await expect.poll(isModal).toBe(true);
  expect(sheet.current()).toBe(true);
  await page.viewport(1000, 600);
  await expect.poll(isModal).toBe(false);
  await userEvent.keyboard('{Escape}');
  expect(sheets()).toEqual([]);
});

test.each([false, true])(
  'Escape leads to the previous page, and closes the sheet on the first one (at the side: %s)',
  async (atSide) => {
    await page.viewport(1000, 600);
    let isFurther = true;
    const sheet = open('sheet', {
      atSide,
      view: ({ redraw, close }) => {
        const back = () => {
          isFurther = false;
          redraw();
        };
        // On the first page `back` is undefined, which leaves Escape nothing to do but close the
        // sheet.
        return () => (
          <SheetPage id="sheetTitle" title="Relays" back={isFurther ? back : undefined} close={close}>
            <input aria-label="Add a relay" />
          </SheetPage>
        );
      },
    });
    await userEvent.keyboard('{Escape}');
    // The first Escape has run `back` and left the sheet open. Only the second one closes it.
    expect([isFurther, sheet.current()]).toEqual([false, true]);
    await userEvent.keyboard('{Escape}');
    await expect.poll(sheet.current).toBe(false);
  },
);
