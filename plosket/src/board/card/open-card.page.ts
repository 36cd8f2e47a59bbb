/*
 * Tests the open card in a real browser, through what a person can see, click and type. Ann looks
 * at the page, while Ben changes the same board from his side, so the tests can check both what
 * she sees and what reaches him. Each test opens the card "Tea" through one helper, acts, and
 * compares the page with the stored snapshots. Stored values come after a while, so they are
 * polled; that something does not happen is checked after a fixed pause or against a spy.
 */
import 'axe-core';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { writeImportedComments } from '../../../../lib/board/portable/imported-comments.ts';
import { cardWith } from '../../../../lib/board/portable/portable-fixture.ts';
import { engine } from '../../../../testing/engine.ts';
import { ANN, BEN, showTestBoard } from '../board-fixture.ts';
import type { BoardPageOptions } from '../options.ts';

/** The package has no other way out. */
const { axe } = window as unknown as { readonly axe: typeof import('axe-core') };

/** Ann has opened "Tea". */
async function openTea(options: Partial<BoardPageOptions> = {}) {
  // Set before the board is drawn, so that each test starts from the same layout.
  await page.viewport(900, 640);
  const board = showTestBoard(options);
  const tea = await board.adds('Tea');
  const cake = await board.adds('Cake');
  const opens = (title: string) => board.inside.getByRole('link', { name: title }).click();
  await opens('Tea');
  const { inside, ann, ben } = board;
  return {
    ...board,
    tea,
    cake,
    opens,
    // A function and not a value, because each poll has to read a new snapshot. Undefined once the
    // card is no longer among the records.
    card: () => ann.snapshot().records.find(({ id }) => id === tea),
    bensCard: () => ben.snapshot().records.find(({ id }) => id === tea),
    // The exact match keeps a name from also finding fields whose longer names contain it.
    field: (name: string) => inside.getByRole('textbox', { name, exact: true }),
  };
}

/**
 * For checks that something did not happen, where there is nothing to poll for.
 */
const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));
/**
 * The label comes first, because a button with only an icon has no text that would tell it from
 * others.
 */
const focused = () => document.activeElement?.ariaLabel ?? document.activeElement?.textContent;

test("another member's text is never replaced unasked", async () => {
  const { inside, ben, tea, field, card, bensCard } = await openTea();
  // Ann's "x" is not stored yet when Ben's text arrives, so the two collide.
  await field('Description').fill('x');
  await ben.dispatch({ type: 'updateRecordFields', id: tea, patch: { description: 'Two pages by Ben' } });
  await expect.element(inside.getByText('Your description for “Tea” was replaced.')).toBeVisible();
  await userEvent.keyboard('y');
  // Neither the wait after "y" nor leaving the field may send Ann's text. Both are given time here
  // before the snapshot is read.
  await pause(600);
  await field('New comment').click();
  await pause(100);
  expect(card()?.description).toBe('Two pages by Ben');
  await expect.element(field('Description')).toHaveValue('xy');
  await inside.getByRole('button', { name: 'Use mine' }).click();
  await expect.poll(() => bensCard()?.description).toBe('xy');
  await expect.element(inside.getByRole('button', { name: 'Use mine' })).not.toBeInTheDocument();
  // The button that was clicked is gone, so the focus has to land in the field it belonged to.
  expect(focused()).toBe('Description');

  // The same collision in the title, settled the other way: dismissing the notice drops "Green
  // tea" and takes Ben's title.
  await field('Title').fill('Green tea');
  await ben.dispatch({ type: 'updateRecordFields', id: tea, patch: { title: 'Black tea' } });
  await inside.getByRole('button', { name: 'Dismiss' }).click();
  await expect.element(field('Title')).toHaveValue('Black tea');
  expect(card()?.title).toBe('Black tea');
});

test('a title is stored once, whether the person waits or leaves, and never empty', async () => {
  const { inside, ann, field, card } = await openTea();
  // The spy lets the calls through, so titles are still stored while they are counted.
  const sent = vi.spyOn(ann, 'dispatch');
  await field('Title').fill('Green tea ');
  await expect.poll(() => card()?.title).toBe('Green tea');
  // The stored title has lost its last space, but the field keeps it while the person is in it, or
  // they could not go on to a next word. Leaving the field trims it, without a second send.
  await expect.element(field('Title')).toHaveValue('Green tea ');
  await field('New comment').click();
  await expect.element(field('Title')).toHaveValue('Green tea');
  expect(sent).toHaveBeenCalledOnce();
  // A title of spaces alone is refused: the field returns to the stored title, and the count of
  // sends stays at one.
  await field('Title').fill(' ');
  await field('New comment').click();
  await expect.element(inside.getByRole('alert')).toHaveTextContent('Give the card a title.');
  await expect.element(field('Title')).toHaveValue('Green tea');
  expect(sent).toHaveBeenCalledOnce();
  await expect.element(inside.getByText('Ann renamed this from Tea.')).toBeVisible();
});

test('a person who thinks while they write leaves one line in the history of each stay', async () => {
  const { inside, field, card } = await openTea();
  const history = () => card()?.activity.map(({ text }) => text);
  // Waits until each text is stored before it writes the next, so that three texts are three
  // stores and not one.
  const writes = async (name: 'Title' | 'Description', texts: readonly string[]) => {
    for (const text of texts) {
      await field(name).fill(text);
      await expect.poll(() => card()?.[name === 'Title' ? 'title' : 'description']).toBe(text);
    }
  };
  await writes('Title', ['Green', 'Green tea', 'Green tea for two']);
  await writes('Description', ['Leaves', 'Leaves, and', 'Leaves, and water']);
  // Six stores give two lines. The title's line still names "Tea", the title from before the first
  // of them, and not the steps between.
  expect(history()).toEqual(['renamed this from Tea', 'changed the description']);
  // The move puts another deed after the description's line, so the writing that follows counts as
  // a new stay and gets a line of its own.
  await inside.getByLabelText('Column', { exact: true }).selectOptions('Doing');
  await field('New comment').click();
  await writes('Description', ['Leaves', 'Water']);
  expect(history()?.slice(2)).toEqual(['moved this from To do to Doing', 'changed the description']);
});

test('text that was not stored waits in its field', async () => {
  const { ann, inside, opens, field, card, drafts } = await openTea();
  await field('New comment').fill('A long comment');
  await opens('Cake');
  await expect.element(field('New comment')).toHaveValue('');
  await opens('Tea');
  await expect.element(field('New comment')).toHaveValue('A long comment');

  // Only the first dispatch is rejected. The second press of the same keys reaches the real one
  // and stores the comment.
  const failing = vi.spyOn(ann, 'dispatch');
  failing.mockRejectedValueOnce(Object.assign(new Error(), { name: 'EditTooLargeError' }));
  await field('New comment').click();
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  await expect.element(inside.getByRole('alert')).toHaveTextContent('This change is too big to share.');
  await expect.element(field('New comment')).toHaveValue('A long comment');
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  await expect.poll(() => card()?.comments).toMatchObject([{ text: 'A long comment', authorPubkey: ANN }]);
  await expect.element(field('New comment')).toHaveValue('');
  // Once the comment is stored, its draft must be gone too, or the words would come back as
  // unsent.
  expect(drafts.all()).toEqual([]);
});

test('beside a name that another member wrote onto their comment stands who they are', async () => {
  // Filled later in the test. Each lookup gets a copy, so a later answer is a new map and the page
  // draws again.
  const forged = new Map<string, string>();
  const { ann, ben, tea, inside } = await openTea({ findFalseNames: async () => new Map(forged) });
  await ann.dispatch({ type: 'addComment', recordId: tea, authorPubkey: ANN, text: 'I stay' });
  await expect.element(inside.getByText('I stay')).toBeVisible();
  expect(inside.getByText('Written by').query()).toBeNull();
  const { id = '' } = await ben.dispatch({ type: 'addComment', recordId: tea, authorPubkey: BEN, text: 'I resign' });
  // The id exists only after the dispatch, so a lookup that ran when the comment arrived may have
  // found nothing.
  forged.set(id, BEN);
  // Any change to the card would do: it brings a new snapshot, and that makes the page look up the
  // writers again.
  await ann.dispatch({ type: 'updateRecordFields', id: tea, patch: { title: 'Milk' } });
  await expect.element(inside.getByText('Written by Ben')).toBeVisible();
});

test('half a Japanese word is not stored', async () => {
  const { field, card } = await openTea();
  await field('Description').click();
  // Leaves the composition open, as an input method does before the person accepts a word. The
  // wait that follows must not store it.
  await engine.send('Input.imeSetComposition', { text: 'にほ', selectionStart: 2, selectionEnd: 2 });
  await pause(600);
  expect(card()?.description).toBe('');
  // Ends the composition with the accepted word, which may then be stored.
  await engine.send('Input.insertText', { text: '日本' });
  await expect.poll(() => card()?.description).toBe('日本');
});

test('a date that is typed goes out once, when it stands', async () => {
  const { ann, inside, tea, card, field } = await openTea();
  // With a whole date in the field, nearly every digit that is typed makes another whole date, and
  // so another change event. This is the case in which too much could be sent. The spy comes after
  // this dispatch, so it does not count.
  await ann.dispatch({ type: 'updateRecordFields', id: tea, patch: { dueDate: '2027-01-05' } });
  const sent = vi.spyOn(ann, 'dispatch');
  const date = inside.getByLabelText('Due date');
  await expect.element(date).toHaveValue('2027-01-05');
  date.element().focus();
  // Month 12, day 31, year 2028. While the year is typed it passes through values such as 0002 and
  // 0202.
  await userEvent.keyboard('12312028');
  expect(sent).not.toHaveBeenCalled();
  await field('New comment').click();
  await expect.poll(() => card()?.dueDate).toBe('2028-12-31');
  expect(sent).toHaveBeenCalledOnce();
  date.element().focus();
  // Month 03, day 02 and year 27 read as the year 0027, which lies below the field's minimum. The
  // stored date comes back, and nothing is sent.
  await userEvent.keyboard('030227');
  await field('New comment').click();
  await expect.element(inside.getByRole('alert')).toHaveTextContent('Write all four digits of the year.');
  await expect.element(date).toHaveValue('2028-12-31');
  expect(sent).toHaveBeenCalledOnce();
  // the engine's calendar sets the value, and tells of it
  await date.fill('2027-02-01');
  // No key was pressed for this one, so it is sent at once, without leaving the field.
  await expect.poll(() => card()?.dueDate).toBe('2027-02-01');
  await userEvent.keyboard('03042029');
  // Closes the card while the typed date is still in the field. It is stored because the field
  // sends what was typed when it is taken away.
  window.location.hash = '';
  await expect.poll(() => card()?.dueDate).toBe('2029-03-04');
});

test('people, labels, colour and column are chosen, and the others see it', async () => {
  const { inside, root, bensCard, field } = await openTea();
  await inside.getByText('Assigned', { exact: true }).click();
  await inside.getByRole('checkbox', { name: 'Ben' }).click();
  await inside.getByRole('button', { name: 'Rename Ben on this board' }).click();
  await field('Board name for Ben').fill('Benedict');
  await inside.getByText('New label').click();
  await field('New label').fill('Hot');
  await inside.getByRole('radio', { name: 'Blue' }).click();
  await userEvent.click(inside.getByRole('button', { name: 'Add label' }));
  await inside.getByText('Note colour').click();
  await inside.getByRole('group', { name: 'Note colour' }).getByRole('radio', { name: 'Purple' }).click();
  await inside.getByLabelText('Column', { exact: true }).selectOptions('Doing');
  // Read from Ben's side, so each choice must have been sent and not only drawn for Ann.
  await expect.poll(bensCard).toMatchObject({ assignees: [BEN], paper: 'purple', status: 'doing' });
  // The label's id is made when it is added, so the test counts the labels instead of naming one.
  expect(bensCard()?.labels).toHaveLength(1);
  // The first "B" is the letter in the avatar, and the name follows it without a space.
  await expect.poll(() => root.querySelector('.card-person')?.textContent).toBe('BBenedict');
  expect(root.querySelector('.card-place')?.textContent).toBe('Doing');
});

test('a checklist is written, ticked, ordered and cleared', async () => {
  const { inside, bensCard, field } = await openTea();
  const items = () => bensCard()?.checklist.map(({ text, done }) => `${text}${done ? ' ✓' : ''}`);
  await field('New checklist item').click();
  await userEvent.keyboard('Cups{Enter}');
  await expect.poll(items).toEqual(['Cups']);
  // Typed without another click: after Enter the focus must still be in the field for new items.
  await userEvent.keyboard('Pot{Enter}');
  await inside.getByRole('checkbox', { name: 'Pot' }).click();
  await inside.getByRole('button', { name: 'Pot options' }).click();
  // Looked up on the whole page and not inside the board, as are the other menus and the question
  // before a deletion.
  await page.getByRole('menuitem', { name: 'Move up' }).click();
  await expect.poll(items).toEqual(['Pot ✓', 'Cups']);
  // The focus follows the item to its new place, so a person at the keyboard can move it again.
  expect(focused()).toBe('Pot options');
  await inside.getByRole('button', { name: 'Cups options' }).click();
  await page.getByRole('menuitem', { name: 'Delete item' }).click();
  // The first click chose the menu item. This one answers the question that it opens.
  await page.getByRole('button', { name: 'Delete item' }).click();
  await expect.poll(items).toEqual(['Pot ✓']);
  // The item's own button went with the item, so the focus goes to the field for new ones.
  expect(focused()).toBe('New checklist item');
});

test('an archived card makes room for the next, and one that others delete leaves its words', async () => {
  const { inside, ben, cake, field, drafts } = await openTea();
  await inside.getByRole('button', { name: 'More card actions' }).click();
  await page.getByRole('menuitem', { name: 'Archive card' }).click();
  // With "Tea" archived, the focus moves to the next card, and Enter opens that one without a
  // click.
  await expect.poll(focused).toBe('Cake');
  await userEvent.keyboard('{Enter}');
  await expect.poll(focused).toBe('Card: Cake');
  await field('New comment').fill('With nuts?');
  // Ben deletes the card while Ann's comment is unsent. Her words must stay readable in place of
  // the card.
  await ben.dispatch({ type: 'deleteRecord', id: cake });
  await expect.element(inside.getByText('This card was deleted.')).toBeVisible();
  await expect.element(inside.getByText('With nuts?')).toBeVisible();
  await inside.getByRole('button', { name: 'Back to board' }).click();
  await expect.element(inside.getByText('This card was deleted.')).not.toBeInTheDocument();
  // Going back to the board, after the words were shown, gives up the draft.
  expect(drafts.all()).toEqual([]);
});

test('words for a card or a column that others delete can be copied or dropped, wherever the person looks', async () => {
  const { ann, ben, inside, tea, opens, field, drafts } = await openTea();
  await field('New comment').fill('With milk?');
  // Ann is at another card when "Tea" is deleted, so the notice cannot depend on the card that is
  // open.
  await opens('Cake');
  await ben.dispatch({ type: 'deleteRecord', id: tea });
  await expect.element(inside.getByText('Not saved, because its card was deleted: New comment')).toBeVisible();
  await expect.element(inside.getByText('With milk?')).toBeVisible();
  await inside.getByRole('button', { name: 'Discard' }).click();
  expect(drafts.all()).toEqual([]);

  // Puts the draft straight into the store, as if Ann had begun a card in that column, to spare
  // the steps on the page.
  drafts.type({ boardId: ann.boardId, columnId: 'doing', field: 'New card' }, 'Half a card', '');
  await ben.dispatch({ type: 'archiveColumn', id: 'doing' });
  await inside.getByRole('button', { name: 'Copy text' }).click();
  // Copying settles the draft just as discarding does: the words are with the person now, and the
  // notice goes.
  await expect.poll(drafts.all).toEqual([]);
  await expect.element(inside.getByText('Half a card')).not.toBeInTheDocument();
});

test('a comment that is too long stays whole, and is not sent', async () => {
  const { inside, field, card } = await openTea();
  // 600 times 4 characters, less the last space, makes 2,399: over the limit of 2,000.
  const text = 'tea '.repeat(600).trim();
  await field('New comment').fill(text);
  await expect.element(inside.getByRole('alert')).toHaveTextContent('This is too long: 2,000 characters fit here.');
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  await expect.element(field('New comment')).toHaveValue(text);
  expect(card()?.comments).toEqual([]);
  // The first 1,999 characters fit, and they end on a whole "tea", so trimming takes nothing away.
  await field('New comment').fill(text.slice(0, 1999));
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  await expect.poll(() => card()?.comments).toMatchObject([{ text: text.slice(0, 1999).trim() }]);
});

test("a room's board stores a description on leaving it alone, also when the card closes", async () => {
  const { inside, field, card } = await openTea({ roomBoard: true });
  await field('Description').fill('Leaves');
  // On other boards a pause in typing is enough to store a description. Here the same pause must
  // leave it unsent.
  await pause(600);
  expect(card()?.description).toBe('');
  // One click both leaves the field and closes the card, so the text has to be sent although its
  // field goes away.
  await inside.getByRole('button', { name: 'Back to board' }).click();
  await expect.poll(() => card()?.description).toBe('Leaves');
});

test('files that are dropped come to the open card, and never take the place of the board', async () => {
  const add = vi.fn();
  const { root, tea } = await openTea({ files: { rows: () => [], add, onChange: () => () => {} } });
  const drops = (selector: string) => {
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File(['a'], 'a.txt'));
    // It has to bubble to reach a listener further up, and be cancelable, or preventDefault would
    // have no effect and the result below would be false.
    const event = new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true });
    root.querySelector(selector)?.dispatchEvent(event);
    return event.defaultPrevented;
  };
  // The drop is cancelled here too, because a browser would otherwise open the file in place of
  // the page. Only a drop on the card adds it.
  expect(drops('.board-columns')).toBe(true);
  expect(add).not.toHaveBeenCalled();
  expect(drops('.card-body')).toBe(true);
  expect(add).toHaveBeenCalledExactlyOnceWith(tea, [expect.objectContaining({ name: 'a.txt' })]);
});

test('an imported card shows what was said there, by whom and when, and folds what was done', async () => {
  const { inside, ann, ben, tea, root, card } = await openTea();
  // Months count from 0, so this is 20 December 2020 in local time, the day expected below in any
  // time zone.
  const at = new Date(2020, 11, 20).getTime();
  // One comment by a name from another program, and three deeds of which the first two are alike.
  // Each is a millisecond later than the last, which fixes their order.
  const history = (
    [
      ['Maria Lindqvist (5f1a)', 'Green, please', 'comment'],
      [ANN, 'changed the description', 'activity'],
      [ANN, 'changed the description', 'activity'],
      [ANN, 'ticked Milk', 'activity'],
    ] as const
  ).map(([author, text, kind], index) => ({ id: `${index}`, author, text, at: at + index, kind }));
  const comments = writeImportedComments(cardWith({ history }), 'tea');
  for (const text of comments) {
    await ann.dispatch({ type: 'addComment', recordId: tea, authorPubkey: ANN, text });
    // comments of one moment come in any order
    await pause(2);
  }
  // Ben brings Maria's comment once more, so the same words stand there under two importers.
  const [first = ''] = comments;
  await ben.dispatch({ type: 'addComment', recordId: tea, authorPubkey: BEN, text: first });

  // Gives each comment as the texts of its parts: the avatar's letter, the line with the source,
  // the words.
  const entries = () =>
    [...root.querySelectorAll('.entry')].map(({ children }) => [...children].map(({ textContent }) => textContent));
  // The number "(5f1a)" is cut from the name. Ann is the one who looks, so her own import says
  // only "imported", while the other one names Ben.
  await expect.poll(entries).toEqual([
    ['M', 'Maria Lindqvist · 20 Dec 2020 · imported', 'Green, please'],
    ['M', 'Maria Lindqvist · 20 Dec 2020 · imported by Ben', 'Green, please'],
  ]);
  // the tile counts these two, and the card has all that was stored
  expect(root.querySelector('.card-facts')?.textContent).toBe('2');
  // Counts the stored texts, with those that hold deeds or files, and one more for Ben's.
  expect(card()?.comments).toHaveLength(comments.length + 1);

  // Three deeds were imported, but the two alike that stand side by side are shown as one, which
  // makes 2.
  const origin = inside.getByText('Imported card · 2 earlier steps');
  await expect.element(inside.getByText('Ann ticked Milk.')).not.toBeVisible();
  await origin.click();
  await expect.element(inside.getByText('Ann ticked Milk.')).toBeVisible();
  await expect.element(inside.getByText('tea.png')).toBeVisible();
  await inside.getByLabelText('Comments only').click();
  await expect.element(origin).not.toBeInTheDocument();
  // The choice is kept in session storage, so it is switched off again, or cards opened later
  // would start with comments only.
  await inside.getByLabelText('Comments only').click();
});

test('an open card can be read out, in both themes', async () => {
  const { ann, tea, root } = await openTea({ discuss: vi.fn(), cardLink: () => '' });
  await ann.dispatch({ type: 'checklistAdd', recordId: tea, text: 'Cups' });
  await ann.dispatch({ type: 'addLabel', name: 'Hot', color: 'blue' });
  await ann.dispatch({ type: 'addComment', recordId: tea, authorPubkey: ANN, text: 'Hi' });
  // Content in a closed fold is hidden, and axe passes over most of what is hidden. Opened, the
  // folds are checked too.
  for (const details of root.querySelectorAll('details')) details.open = true;
  for (const theme of ['light', 'dark']) {
    document.documentElement.dataset.theme = theme;
    // colours take a moment to change
    for (const animation of document.getAnimations()) animation.finish();
    const { violations } = await axe.run(root.querySelector('.card-detail') as Element);
    // Flattened to one line for each element, so that a failure shows the rule and the markup that
    // broke it.
    expect(violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`))).toEqual([]);
  }
  // The theme is set on the document, outside the board, so it would otherwise stay for what runs
  // next.
  delete document.documentElement.dataset.theme;
});
