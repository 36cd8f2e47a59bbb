import 'axe-core';
import { render } from 'preact';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '../../../testing/page-styles.ts';
import '../../../web/plosket/embedded/boards.css';
import { openPlosketDatabase, type PlosketDatabase } from '../../../lib/board/store/open-database.ts';
import { systemClock } from '../../../lib/flow/clock.ts';
import { type BoardHere, openBoardHere } from './board-here.ts';
import { BoardList } from './list-view.tsx';
import { showBoard } from './show-board.tsx';

/** The package has no other way out. */
const { axe } = window as unknown as { readonly axe: typeof import('axe-core') };

const DEVICE = 'cd'.repeat(32);

let boardId: string;
let database: PlosketDatabase;
let windows: BoardHere[];
beforeEach(async () => {
  boardId = crypto.randomUUID();
  database = await openPlosketDatabase();
  windows = [];
});
afterEach(async () => {
  await Promise.all(windows.map(({ close }) => close()));
  document.body.replaceChildren();
});

/** One of the windows in which the board is open on this device. */
function openWindow() {
  const root = document.createElement('main');
  document.body.append(root);
  const served = vi.fn();
  const here = openBoardHere({
    boardId,
    device: DEVICE,
    database,
    clock: systemClock,
    locks: navigator.locks,
    serve: served,
    failed(error) {
      throw error;
    },
  });
  windows.push(here);
  showBoard(root, { here, database, leave: vi.fn() });
  const inside = page.elementLocator(root);
  return {
    close: here.close,
    served,
    inside,
    /** The lists with their cards. */
    lists: () =>
      [...root.querySelectorAll('.board-column:has(h2)')].map((list) =>
        [...list.querySelectorAll('h2, .board-card > span')].map(({ textContent }) => textContent).join(' '),
      ),
    async adds(what: string, text: string) {
      await inside.getByLabelText(what).first().fill(text);
      await userEvent.keyboard('{Enter}');
    },
    async chooses(menu: string, item: string) {
      await inside.getByRole('button', { name: menu }).click();
      await page.getByRole('menuitem', { name: item }).click();
    },
  };
}

test('lists and cards are added, renamed, moved and removed, and a removed one comes back', async () => {
  const { lists, adds, chooses, inside } = openWindow();
  await adds('Add a list', 'To do');
  await adds('Add a list', 'Done');
  for (const title of ['Tea', 'Cake']) await adds('Add a card', title);
  await expect.poll(lists).toEqual(['To do Tea Cake', 'Done']);

  await chooses('Card Tea', 'Rename');
  await userEvent.keyboard('Green tea{Enter}');
  await expect.poll(lists).toEqual(['To do Green tea Cake', 'Done']);
  await chooses('Card Cake', 'Rename');
  await userEvent.keyboard('Nothing{Escape}');
  await chooses('Card Cake', 'Move up');
  await expect.poll(lists).toEqual(['To do Cake Green tea', 'Done']);
  await chooses('Card Cake', 'Move to Done');
  const focused = () => document.activeElement?.ariaLabel ?? document.activeElement?.textContent;
  await expect.poll(focused).toBe('Card Cake');
  await chooses('List Done', 'Move left');
  await expect.poll(lists).toEqual(['Done Cake', 'To do Green tea']);

  await chooses('List Done', 'Remove list');
  await expect.poll(lists).toEqual(['To do Green tea']);
  await expect.poll(focused).toBe('Untitled board');
  await inside.getByRole('button', { name: 'Undo' }).click();
  await expect.poll(lists).toEqual(['Done Cake', 'To do Green tea']);
});

test('a second window follows the first, and takes over when that one closes', async () => {
  const first = openWindow();
  await first.adds('Add a list', 'To do');
  await expect.poll(first.lists).toEqual(['To do']);
  const second = openWindow();
  await expect.poll(second.lists).toEqual(['To do']);
  await first.adds('Add a card', 'Tea');
  await expect.poll(second.lists).toEqual(['To do Tea']);
  expect(second.inside.getByLabelText('Add a card').query()).toBeNull();
  expect(second.served).not.toHaveBeenCalled();

  await first.close();
  await second.adds('Add a card', 'Cake');
  await expect.poll(second.lists).toEqual(['To do Tea Cake']);
  expect(second.served).toHaveBeenCalledOnce();
});

test('boards can be read out', async () => {
  const { adds, lists, inside } = openWindow();
  await adds('Add a list', 'To do');
  await adds('Add a card', 'Tea');
  await expect.poll(lists).toEqual(['To do Tea']);
  await inside.getByRole('button', { name: 'Copy link' }).click();
  const list = document.body.appendChild(document.createElement('section'));
  const idle = { open: vi.fn(), make: vi.fn(), enter: vi.fn() };
  for (const element of [inside.element(), list]) {
    if (element === list) {
      inside.element().remove();
      const boards = [{ boardId, name: 'Summer party' }];
      render(<BoardList boards={boards} doing={null} problem="Nothing was found." link="" {...idle} />, list);
    }
    const { violations } = await axe.run(element);
    expect(violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`))).toEqual([]);
  }
});
