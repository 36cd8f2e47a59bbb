/*
 * Runs the board and the list of boards in a real browser. Each simulated window is a main element
 * in the same document, with its own BoardHere but the same board id, device, database and lock
 * manager, so that they compete for the board as real windows do. One test hands the board from
 * one window to the next, the other runs axe over both screens.
 */
import 'axe-core';
import { render } from 'preact';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '../../../testing/page-styles.ts';
import '../../../web/plosket/embedded/boards.css';
import '../../../web/styles/board.css';
import { openPlosketDatabase, type PlosketDatabase } from '../../../lib/board/store/open-database.ts';
import { systemClock } from '../../../lib/flow/clock.ts';
import { createDrafts } from '../board/drafts.ts';
import { type BoardHere, openBoardHere } from './board-here.ts';
import { BoardList } from './list-view.tsx';
import { showBoard } from './show-board.tsx';

/** The package has no other way out. */
const { axe } = window as unknown as { readonly axe: typeof import('axe-core') };

/**
 * What both requests of the list have in common; the test adds id and status to it.
 */
const REQUEST = {
  boardId: '',
  person: '',
  device: '',
  link: '',
  descriptor: { boardId: '', roomId: '', created: 0 },
  changedAt: 0,
  requestIds: [],
  signedAt: 0,
};

/**
 * Two hex digits 32 times make 64 characters, the same length as the person's key below.
 */
const DEVICE = 'cd'.repeat(32);
const ANN = 'aa'.repeat(32);

let boardId: string;
let database: PlosketDatabase;
let windows: BoardHere[];
beforeEach(async () => {
  // A new id for each test, so that none opens a board that an earlier one has stored.
  boardId = crypto.randomUUID();
  database = await openPlosketDatabase();
  windows = [];
});
afterEach(async () => {
  // Also closes windows that a test has closed itself, so close has to bear a second call.
  await Promise.all(windows.map(({ close }) => close()));
  document.body.replaceChildren();
});

/** One of the windows in which the board is open on this device. */
function openWindow() {
  const root = document.createElement('main');
  document.body.append(root);
  // Gives nothing to work with, but records whether this window was asked to serve the board.
  const served = vi.fn(async () => null);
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
  showBoard(root, {
    here,
    person: ANN,
    database,
    clock: systemClock,
    drafts: createDrafts(),
    leave: vi.fn(),
    remove: vi.fn(),
    share: vi.fn(),
  });
  // Searches stay within this root, because the other window has the same labels in the same
  // document.
  const inside = page.elementLocator(root);
  return {
    close: here.close,
    served,
    inside,
    /** The columns with their cards. */
    columns: () =>
      [...root.querySelectorAll('.column')].map((column) =>
        [...column.querySelectorAll('h2, .card-title')].map(({ textContent }) => textContent).join(' '),
      ),
    async addsColumn(name: string) {
      await inside.getByRole('button', { name: 'Add column' }).click();
      // Typed into whatever has the focus, so this relies on the click having put it in the field
      // for the name.
      await userEvent.keyboard(`${name}{Enter}`);
    },
    async addsCard(title: string) {
      // The label names the column, so a column called To do has to exist first.
      await inside.getByLabelText('Add a card to To do').fill(title);
      await userEvent.keyboard('{Enter}');
    },
  };
}

test('a second window follows the first, and takes over when that one closes', async () => {
  const first = openWindow();
  await first.addsColumn('To do');
  await expect.poll(first.columns).toEqual(['To do']);
  const second = openWindow();
  await expect.poll(second.columns).toEqual(['To do']);
  await first.addsCard('Tea');
  await expect.poll(second.columns).toEqual(['To do Tea']);
  // Checked after the card has arrived: the second window shows the change but has no field to
  // write with.
  expect(second.inside.getByLabelText('Add a card to To do').query()).toBeNull();
  expect(second.served).not.toHaveBeenCalled();

  await first.close();
  // The field appears only once the second window has taken over, and fill waits for it.
  await second.addsCard('Cake');
  await expect.poll(second.columns).toEqual(['To do Tea Cake']);
  expect(second.served).toHaveBeenCalledOnce();
});

test('boards can be read out', async () => {
  const { addsColumn, addsCard, columns, inside } = openWindow();
  await addsColumn('To do');
  await addsCard('Tea');
  await expect.poll(columns).toEqual(['To do Tea']);
  await inside.getByRole('button', { name: 'Copy link' }).click();
  const list = document.body.appendChild(document.createElement('section'));
  const idle = {
    open: vi.fn(),
    make: vi.fn(),
    enter: vi.fn(),
    find: vi.fn(),
    openFound: vi.fn(),
    importBoard: vi.fn(),
  };
  const asking = { askAgain: vi.fn(), takeBack: vi.fn(), forget: vi.fn() };
  for (const element of [inside.element(), list]) {
    if (element === list) {
      // The board leaves the document before the list is drawn, so that each is checked without
      // the other.
      inside.element().remove();
      const boards = [{ boardId, name: 'Summer party' }];
      const asked = (['waiting', 'declined'] as const).map((status) => ({ ...REQUEST, id: status, status }));
      render(
        <BoardList
          boards={boards}
          asked={asked}
          found={[]}
          doing={null}
          problem="Nothing was found."
          link=""
          {...idle}
          {...asking}
        />,
        list,
      );
    }
    const { violations } = await axe.run(element);
    // Compared as text with an empty list, so that a failure prints each broken rule with its
    // element.
    expect(violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`))).toEqual([]);
  }
});
