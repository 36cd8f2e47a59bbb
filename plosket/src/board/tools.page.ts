/*
 * Works the board in a real browser as a person would, mostly by keyboard: search, single keys,
 * archiving, links, labels and the way the focus moves. Each test shows its own board. The
 * snapshot of ann tells what the board holds, while page and inside look at what is drawn, so a
 * test can check both sides of one action. Saving and drawing take time, so many results are
 * polled for, and a plain expect mostly follows once something else has been waited for.
 */
import 'axe-core';
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '../../../web/styles/board-card.css';
import '../../../web/styles/board-tools.css';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { cycleRegion } from '../appearance/regions.ts';
import { ANN, showTestBoard } from './board-fixture.ts';
import { SEARCH_EVENT } from './search-event.ts';

/**
 * The import above runs for its side effect, which puts axe on the window.
 */
const { axe } = window as unknown as { readonly axe: typeof import('axe-core') };

/**
 * Gives just the names of the broken rules, so that a failed comparison with an empty list shows
 * which they were.
 */
async function problems(element: Element) {
  // half faded in, nothing can be read
  for (const animation of element.getAnimations()) animation.finish();
  return (await axe.run(element)).violations.map(({ id }) => id);
}

beforeEach(() => page.viewport(900, 640));

/**
 * Takes the first card whose text contains the title. Without a match it is undefined, and a
 * focus() through ?. then does nothing: the next keys go wherever the focus was.
 */
const tile = (root: HTMLElement, title: string) =>
  [...root.querySelectorAll<HTMLElement>('.card-item > a')].find(({ textContent }) => textContent.includes(title));

test('the search opens with its key, so that no letter of it acts on a card', async () => {
  const { adds, root, ann, inside } = showTestBoard();
  const id = await adds('Soup');
  await adds('Poster', 'doing');
  tile(root, 'Soup')?.focus();
  // The letters follow the shortcut with no wait between. On a card, "d" opens the due date and
  // "a" assigns, so both would do harm if the search took the focus too late.
  await userEvent.keyboard('{Control>}k{/Control}da');
  expect(ann.snapshot().records.map(({ assignees }) => assignees)).toEqual([[], []]);
  const field = page.getByRole('combobox', { name: 'Search cards' });
  await expect.element(field).toHaveValue('da');

  const options = () => [...document.querySelectorAll('[role="option"]')].map(({ textContent }) => textContent);
  // "da" is found in the name of an action but in no card, so the offer to add a card comes last.
  await expect.poll(options).toEqual(['Set due date', 'Add “da” as a card in To do']);
  await expect.element(page.getByText('No cards match “da”.')).toBeVisible();
  expect(await problems(document.querySelector('dialog') as Element)).toEqual([]);
  await userEvent.keyboard('{Escape}');
  await expect.element(field).not.toBeInTheDocument();
  await userEvent.keyboard('{Control>}k{/Control}');
  await field.fill('so');
  await expect.poll(options).toEqual(['SoupBoard · To do']);
  // With a single option, the arrow has nowhere else to go, and Enter opens the card.
  await userEvent.keyboard('{ArrowUp}{Enter}');
  expect(window.location.hash).toContain(id);
  expect(document.querySelector('dialog')).toBeNull();

  // the chat page has the key while boards stand in its frame
  document.dispatchEvent(new Event(SEARCH_EVENT));
  // The event has opened the search with no key pressed. No card has this title, so Enter takes
  // the offer to add one.
  await field.fill('Buy milk');
  await userEvent.keyboard('{Enter}');
  await expect.element(inside.getByRole('link', { name: 'Buy milk' })).toBeVisible();
});

test('single keys act on the card that has the focus, and letters in text are letters', async () => {
  const { adds, root, ann, inside } = showTestBoard();
  const id = await adds('Soup');
  // Looks the card up anew at each call, as a snapshot taken earlier would not show later changes.
  const people = () => ann.snapshot().records.find((card) => card.id === id)?.assignees;
  tile(root, 'Soup')?.focus();
  await userEvent.keyboard('a');
  await expect.poll(people).toEqual([ANN]);
  await expect.element(inside.getByTitle('Ann')).toBeVisible();
  expect(tile(root, 'Soup')?.ariaDescription).toBe('Assigned to Ann.');
  await expect.element(page.getByText('Soup is assigned to you.')).toBeInTheDocument();
  // The same key takes the assignment back, so a third press is needed before there is one to
  // undo.
  await userEvent.keyboard('a');
  await expect.element(page.getByText('Soup is no longer assigned to you.')).toBeInTheDocument();
  await expect.element(inside.getByTitle('Ann')).not.toBeInTheDocument();
  await userEvent.keyboard('a');
  await expect.poll(people).toEqual([ANN]);
  await userEvent.keyboard('{Control>}z{/Control}');
  await expect.poll(people).toEqual([]);
  // From the board, this opens the card and puts the focus straight into its due date.
  await userEvent.keyboard('d');
  await expect.poll(() => document.activeElement?.id).toBe('card-due');
  await page.getByRole('button', { name: 'More card actions' }).click();
  // While the menu is open, "d" must not act on the card, and Escape closes the menu but not the
  // card: its id is still in the address.
  await userEvent.keyboard('d{Escape}');
  expect(window.location.hash).toContain(id);
  await userEvent.keyboard('d');
  await expect.poll(() => document.activeElement?.id).toBe('card-due');
  // Here the focus is in a field, so "a" must not assign anyone. Escape then closes the card.
  await userEvent.keyboard('a{Escape}');
  await expect.poll(() => window.location.hash).not.toContain(id);
  expect(people()).toEqual([]);
  // The focus returns to the card it came from, which the next key relies on.
  await expect.poll(() => document.activeElement).toBe(tile(root, 'Soup'));

  await userEvent.keyboard('{Delete}');
  // Delete asks first, and this answer leaves the card on the board.
  await page.getByRole('button', { name: 'Keep card' }).click();
  expect(ann.snapshot().records).toHaveLength(1);
});

test('every other key that the list of shortcuts names does what it says', async () => {
  const run = vi.fn();
  // The board gets one action from outside, with a mock to tell whether its key ran it.
  const { adds, root, ann, inside } = showTestBoard({ actions: () => [{ label: 'Invite people', run }] });
  const id = await adds('Soup');
  const soup = () => tile(root, 'Soup');
  // Names the focused element by its label, or by its id if it has none.
  const focused = () => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.id;
  soup()?.focus();
  // Two shortcuts in a row: "i" runs the action to invite, and "n" opens the form for a new card.
  await userEvent.keyboard('in');
  expect(run).toHaveBeenCalledOnce();
  expect(focused()).toBe('Add a card to To do');

  soup()?.focus();
  await userEvent.keyboard('{Enter}');
  await expect.poll(focused).toBe('Card: Soup');
  await userEvent.keyboard('c');
  expect(focused()).toBe('New comment');
  // Enter with Control sends the comment.
  await userEvent.keyboard('Hot{Control>}{Enter}{/Control}');
  await expect.poll(() => ann.snapshot().records[0]?.comments.map(({ text }) => text)).toEqual(['Hot']);
  // Takes the focus out of the comment field, where "l" would be typed as a letter.
  await inside.getByRole('button', { name: 'Close' }).element().focus();
  await userEvent.keyboard('l');
  expect(focused()).toBe('New label');
  await userEvent.keyboard('{Escape}');
  await expect.poll(() => document.activeElement).toBe(soup());

  const isMine = () => ann.snapshot().records[0]?.assignees.includes(ANN);
  await userEvent.keyboard('a');
  await expect.poll(isMine).toBe(true);
  await userEvent.keyboard('{Control>}z{/Control}');
  await expect.poll(isMine).toBe(false);
  // With Shift, the same keys bring back what was just undone.
  await userEvent.keyboard('{Control>}{Shift>}z{/Shift}{/Control}');
  await expect.poll(isMine).toBe(true);

  // Backspace asks just as Delete does. The question can be answered with a key too.
  await userEvent.keyboard('{Backspace}');
  await expect.element(page.getByRole('alertdialog')).toHaveTextContent('Press Y to confirm, or Escape to keep it.');
  await userEvent.keyboard('y');
  await expect.poll(() => ann.snapshot().records.map((card) => card.id)).not.toContain(id);
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument();
});

test('an archived card can be taken back for a while, and is found later', async () => {
  // The notice with Undo goes away by this clock, so the test moves time on by itself and does not
  // wait.
  const clock = createFakeClock();
  const { adds, root, inside, columns } = showTestBoard({ clock });
  await adds('Soup');
  // The action in the search applies to the card that had the focus, so the card is focused first.
  // The wait at the end makes sure that it has left its column before the test goes on.
  const archive = async () => {
    tile(root, 'Soup')?.focus();
    await userEvent.keyboard('{Control>}k{/Control}archive card{Enter}');
    await expect.poll(columns).toEqual(['To do', 'Doing', 'Done']);
  };
  await archive();
  // The column has no card left to take the focus, so it goes to the button that adds one.
  await expect.poll(() => document.activeElement?.getAttribute('aria-label')).toBe('Add a card to To do');
  await page.getByRole('complementary', { name: 'Card archived' }).getByRole('button', { name: 'Undo' }).click();
  await expect.poll(columns).toEqual(['To do Soup', 'Doing', 'Done']);
  expect(document.activeElement).toBe(tile(root, 'Soup'));

  await archive();
  const toast = page.getByRole('complementary', { name: 'Card archived' });
  await toast.hover();
  // The pointer rests on the notice, which holds it open. After the pointer leaves, 8000 is enough
  // to end it, so these 9000 would have been too.
  await clock.pass(9000);
  await expect.element(toast).toBeVisible();
  await inside.getByRole('heading', { name: 'Board' }).hover();
  await clock.pass(8000);
  await expect.element(toast).not.toBeInTheDocument();
  // With the notice gone, the list of archived cards is the way back.
  await inside.getByRole('button', { name: 'More board actions' }).click();
  await page.getByRole('menuitem', { name: 'Archived cards' }).click();
  await page.getByRole('link', { name: 'Soup From To do' }).click();
  await page.getByRole('button', { name: 'Restore card' }).click();
  await expect.poll(columns).toEqual(['To do Soup', 'Doing', 'Done']);
});

test('a card link that cannot be copied is there to be copied by hand', async () => {
  // Fails the first write alone, as a browser does that denies the clipboard.
  const write = vi.spyOn(navigator.clipboard, 'writeText').mockRejectedValueOnce(new Error('not allowed'));
  const { adds, root } = showTestBoard({ cardLink: (cardId) => `https://boards.example/${cardId}` });
  const id = await adds('Soup');
  tile(root, 'Soup')?.click();
  await page.getByRole('button', { name: 'More card actions' }).click();
  await page.getByRole('menuitem', { name: 'Copy link' }).click();
  const field = page.getByRole('textbox', { name: 'Card link' });
  await expect.element(field).toHaveFocus();
  const { value, selectionStart, selectionEnd } = field.element() as HTMLInputElement;
  expect(value).toBe(`https://boards.example/${id}`);
  // The whole link is selected, so a person can copy it at once.
  expect([selectionStart, selectionEnd]).toEqual([0, value.length]);
  expect(write).toHaveBeenCalledWith(value);
});

test('labels keep what is typed for another one while one is saved', async () => {
  const { ann, inside } = showTestBoard();
  for (const name of ['Lights', 'Food']) await ann.dispatch({ type: 'addLabel', name, color: 'blue' });
  // Watches from here on, so that the two labels added above don't count as sent. The calls still
  // go through to the board.
  const send = vi.spyOn(ann, 'dispatch');
  await inside.getByRole('button', { name: 'More board actions' }).click();
  await page.getByRole('menuitem', { name: 'Labels' }).click();
  const dialog = page.getByRole('dialog', { name: 'Labels' });
  expect(await problems(dialog.element())).toEqual([]);
  // Typed but not saved. This text must outlast everything done to the other label.
  await dialog.getByLabelText('Label name: Food').fill('Drinks');
  // Spaces alone count as no name: the form says so and sends nothing.
  await dialog.getByLabelText('Label name: Lights').fill('  ');
  await userEvent.keyboard('{Enter}');
  await expect.element(dialog.getByText('Enter a label name.')).toBeVisible();
  expect(send).not.toHaveBeenCalled();
  await dialog.getByLabelText('Label name: Lights').fill('Lamps');
  await dialog.getByLabelText('Colour for Lights').selectOptions('Pink');
  // Counted from 0, so this is the second button, which belongs to Lights.
  await dialog.getByRole('button', { name: 'Save label' }).nth(1).click();
  await expect.element(dialog.getByLabelText('Label name: Lamps')).toHaveValue('Lamps');
  // Saving Lights has changed the labels, and the field for Food still holds what was typed and
  // not the stored name.
  await expect.element(dialog.getByLabelText('Label name: Food')).toHaveValue('Drinks');
  await dialog.getByRole('button', { name: 'Remove label Food' }).click();
  // A label that is removed stays in the snapshot as archived, so it has to be filtered out here.
  const live = () => ann.snapshot().labels.filter(({ archived }) => !archived);
  // The colour offered as "Pink" is stored as "red". Food is gone, and its unsent "Drinks" was
  // never stored.
  await expect.poll(() => live().map(({ name, color }) => [name, color])).toEqual([['Lamps', 'red']]);
});

test('the focus goes from one region to the next, and round', async () => {
  const { adds, root } = showTestBoard();
  await adds('Soup');
  const regions = ['.board-header', '.board-columns', '.card-detail'];
  // Moves the focus by one region and tells where it landed, or undefined if that is none of the
  // three.
  const next = (backwards = false) => {
    cycleRegion(document, backwards);
    return regions.find((region) => document.activeElement?.closest(region));
  };
  // No card is open, so there are two regions and the third step is back at the first.
  expect([next(), next(), next()]).toEqual(['.board-header', '.board-columns', '.board-header']);
  tile(root, 'Soup')?.click();
  await expect.poll(() => document.activeElement?.id).toBe('card-detail-heading');
  // The open card adds a third region. From it, one step forward goes round to the header, one
  // back returns to the card, and one more reaches the columns.
  expect([next(), next(true), next(true)]).toEqual(['.board-header', '.card-detail', '.board-columns']);
});
