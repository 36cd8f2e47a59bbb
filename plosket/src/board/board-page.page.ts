import 'axe-core';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { HostedBoard } from '../../../lib/board/hosted/hosted-board.ts';
import { engine } from '../../../testing/engine.ts';
import { showTestBoard } from './board-fixture.ts';

/** The package has no other way out. */
const { axe } = window as unknown as { readonly axe: typeof import('axe-core') };

const focused = () =>
  document.activeElement?.ariaLabel ??
  (document.activeElement?.querySelector('.card-title') ?? document.activeElement)?.textContent;
const spoken = () => document.querySelector('[data-move-announcement]')?.textContent;

async function chooses(menu: string, item: string) {
  await page.getByRole('button', { name: menu }).click();
  await page.getByRole('menuitem', { name: item }).click();
}

test('a line makes a card with its day, person and labels, and the next can be written at once', async () => {
  const { inside, ann, columns } = showTestBoard();
  const line = inside.getByLabelText('Add a card to To do');
  await line.fill('Order pretzels tomorrow @be #Food');
  await expect.element(inside.getByRole('group', { name: 'Quick add preview' })).toHaveTextContent('Ben#Food');
  await inside.getByRole('button', { name: 'Don’t parse tomorrow' }).click();
  await userEvent.keyboard('{Enter}Tea{Enter}');
  await expect.poll(columns).toEqual(['To do Order pretzels tomorrow Tea', 'Doing', 'Done']);
  expect(ann.snapshot()).toMatchObject({ labels: [{ name: 'Food' }] });
  expect(ann.snapshot().records.find(({ title }) => title !== 'Tea')).toMatchObject({
    dueDate: null,
    assignees: ['b'.repeat(64)],
  });
  expect(spoken()).toBe('Added Tea to To do.');
  await line.fill('tomorrow');
  await userEvent.keyboard('{Enter}');
  await expect.element(inside.getByRole('alert')).toHaveTextContent('Give the card a title.');
});

test('the words of a card are kept until it is stored, and leave its line at once', async () => {
  const { inside, ann, drafts } = showTestBoard();
  let isStored = () => {};
  const storing = new Promise<object>((resolve) => {
    isStored = () => resolve({});
  });
  vi.spyOn(ann, 'dispatch').mockReturnValueOnce(storing);
  const line = inside.getByLabelText('Add a card to To do');
  await line.fill('Tea');
  await userEvent.keyboard('{Enter}');
  await expect.element(line).toHaveValue('');
  expect(drafts.all()).toMatchObject([{ typed: 'Tea' }]);
  isStored();
  await expect.poll(drafts.all).toEqual([]);
});

test('a card that is too large stays in its line, and the next one is kept', async () => {
  const { inside, ann, columns } = showTestBoard();
  const failing = vi.spyOn(ann, 'dispatch');
  failing.mockRejectedValueOnce(Object.assign(new Error(), { name: 'EditTooLargeError' }));
  const line = inside.getByLabelText('Add a card to To do');
  await line.fill('Tea');
  await userEvent.keyboard('{Enter}');
  await expect.element(inside.getByRole('alert')).toHaveTextContent('This change is too big to share.');
  await expect.element(line).toHaveValue('Tea');
  await userEvent.keyboard('{Enter}');
  await expect.poll(columns).toEqual(['To do Tea', 'Doing', 'Done']);
  await expect.element(line).toHaveValue('');
});

test('columns are added, renamed, moved and deleted, and the focus stays with them', async () => {
  const { inside, columns, adds } = showTestBoard();
  await adds('Tea');
  await inside.getByRole('button', { name: 'Add column' }).click();
  await userEvent.keyboard('  {Enter}');
  await expect.element(inside.getByRole('alert')).toHaveTextContent('Give the column a name.');
  await userEvent.keyboard('Ideas{Enter}');
  await expect.poll(focused).toBe('Add a card to Ideas');
  await chooses('Ideas column options', 'Move left');
  await expect.poll(spoken).toBe('Ideas moved left. Column 3 of 4.');
  expect(focused()).toBe('Ideas column options');
  await chooses('Ideas column options', 'Rename');
  await userEvent.keyboard('Later{Enter}');
  await expect.poll(columns).toEqual(['To do Tea', 'Doing', 'Later', 'Done']);
  await chooses('Later column options', 'Rename');
  await userEvent.keyboard('Never{Escape}');
  expect(focused()).toBe('Later column options');

  await chooses('To do column options', 'Delete column');
  await expect.element(page.getByRole('alertdialog')).toHaveTextContent('Its card goes to Archived cards.');
  await page.getByRole('button', { name: 'Delete column' }).click();
  await expect.poll(columns).toEqual(['Doing', 'Later', 'Done']);
  expect(spoken()).toBe('Deleted To do. Its card is in Archived cards.');
  expect(focused()).toBe('Doing column options');
  await inside.getByRole('button', { name: 'Undo' }).click();
  await expect.poll(columns).toEqual(['To do Tea', 'Doing', 'Later', 'Done']);
});

test('nothing is lost when others change the board while the writer composes Japanese text', async () => {
  const { inside, ben } = showTestBoard();
  const line = inside.getByLabelText('Add a card to To do');
  await line.click();
  const writes = (text: string) =>
    engine.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
  await writes('にほ');
  await ben.dispatch({ type: 'createRecord', input: { status: 'todo', title: 'Cake' } });
  await ben.dispatch({ type: 'renameColumn', id: 'todo', name: 'Soon' });
  await writes('日本');
  await engine.send('Input.insertText', { text: '日本' });
  await expect.element(inside.getByLabelText('Add a card to Soon')).toHaveValue('日本');
});

test('keys lead from card to card, and the focus goes along with a card that others move', async () => {
  const { adds, ben, inside } = showTestBoard();
  const tea = await adds('Tea');
  await adds('Cake');
  const party = await adds('Party', 'done');
  await inside.getByRole('link', { name: 'Tea' }).element().focus();
  const leads = async (keys: string) => {
    await userEvent.keyboard(keys);
    return focused();
  };
  expect(await leads('j')).toBe('Cake');
  expect(await leads('{ArrowRight}')).toBe('Add a card to Doing');
  await inside.getByRole('link', { name: 'Party' }).element().focus();
  await ben.dispatch({ type: 'moveRecord', id: party, toColumn: 'todo', before: null, after: null });
  expect(focused()).toBe('Party');
  expect(await leads('{Home}')).toBe('Tea');
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => window.location.hash).toBe(`#/b/room/c/${tea}`);
});

test('parts of the board that others have not changed are not drawn again', async () => {
  const { adds, ben, inside, root } = showTestBoard();
  const [tea] = [await adds('Tea'), await adds('Cake'), await adds('Party', 'done')];
  const tiles = () => [...root.querySelectorAll('.card-item')];
  const changed = new Set<Node | undefined>();
  const watch = new MutationObserver((changes) => {
    for (const { target } of changes) changed.add(tiles().find((tile) => tile.contains(target)));
  });
  for (const tile of tiles())
    watch.observe(tile, { subtree: true, childList: true, characterData: true, attributes: true });
  await ben.dispatch({ type: 'updateRecordFields', id: tea, patch: { title: 'Green tea' } });
  await expect.poll(() => changed.size).toBeGreaterThan(0);
  expect([...changed]).toEqual([inside.getByRole('link', { name: 'Green tea' }).element().parentElement]);
});

test('the board can be read out, in both themes', async () => {
  const { adds, inside, ann, root } = showTestBoard({ leave: vi.fn() });
  const id = await adds('Tea');
  await ann.dispatch({ type: 'updateRecordFields', id, patch: { dueDate: '2020-01-03', paper: 'pink' } });
  await inside.getByLabelText('Add a card to To do').fill('Cake tomorrow');
  for (const theme of ['light', 'dark']) {
    document.documentElement.dataset.theme = theme;
    // buttons change their colour in steps
    for (const animation of document.getAnimations()) animation.finish();
    const { violations } = await axe.run(root);
    expect(violations.flatMap(({ id: rule, nodes }) => nodes.map(({ html }) => `${rule}: ${html}`))).toEqual([]);
  }
  delete document.documentElement.dataset.theme;
});

/** What a session tells of changes that were made at the same time. */
const withReplaced = (board: HostedBoard, recordId: string) => {
  const { snapshot } = board;
  let replaced = [{ id: 1, recordId, field: 'title' as const, mine: 'Green tea', theirs: 'Tea' }];
  board.snapshot = () => ({ ...snapshot(), replaced });
  board.dismissReplaced = () => {
    replaced = [];
    board.notify();
  };
  board.notify();
};

test('a replaced value comes back with a press', async () => {
  const { adds, inside, ann, columns } = showTestBoard();
  withReplaced(ann, await adds('Tea'));
  const text = 'Your title “Green tea” was replaced. Someone else renamed this card to “Tea” at the same time.';
  await expect.poll(spoken).toBe(text);
  await inside.getByRole('button', { name: 'Use mine' }).click();
  await expect.poll(columns).toEqual(['To do Green tea', 'Doing', 'Done']);
  await expect.element(inside.getByText(text)).not.toBeInTheDocument();
});

test('the line of column names marks the column to which the member went, until they scroll it out of sight', async () => {
  await page.viewport(500, 640);
  const { inside, root } = showTestBoard();
  const strip = inside.getByRole('navigation', { name: 'Columns' });
  const marked = () => strip.element().querySelector('[aria-current]')?.textContent;
  for (const name of ['Done', 'Doing', 'To do', 'Done']) {
    await strip.getByRole('button', { name }).click();
    // the browser tells of the scrolling with its next frames
    for (let frames = 0; frames < 3; frames++) await new Promise(requestAnimationFrame);
    expect(marked()).toBe(name);
  }
  root.querySelector('.board-columns')?.scrollTo({ left: 0 });
  await expect.poll(marked).toBe('To do');
});

test('words of any length are drawn without kerning, and whole only on their open card', async () => {
  const { ann, root, adds, inside } = showTestBoard();
  const word = 'W'.repeat(20_000);
  const id = await adds('Tea');
  await ann.dispatch({ type: 'updateRecordFields', id, patch: { title: word, description: word } });
  const title = () => root.querySelector<HTMLElement>('.card-title');
  await expect.poll(() => title()?.textContent).toBe(`${'W'.repeat(1000)}…`);
  title()?.click();
  await expect.element(inside.getByRole('textbox', { name: 'Title', exact: true })).toHaveValue(word);
  const kerned = [...root.querySelectorAll('*')].filter((each) => getComputedStyle(each).fontKerning !== 'none');
  expect(kerned).toEqual([]);
});
