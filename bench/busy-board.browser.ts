import * as Y from 'yjs';
import { openHostedBoard } from '../lib/board/hosted/hosted-board.ts';
import { systemClock } from '../lib/flow/clock.ts';
import { mountBoardPage } from '../plosket/src/board/board-page.tsx';
import { createDrafts } from '../plosket/src/board/drafts.ts';
import '../web/styles/tokens.css';
import '../web/styles/components.css';
import '../web/styles/board.css';
import '../web/styles/board-tools.css';
import type { BusyView, ViewTime } from './busy-board.ts';
import { createBoardOf } from './busy-board-content.ts';

const PERSON = 'ab'.repeat(32);
/** A board that has just come on screen is still being painted. */
const SETTLING_MS = 250;
/** In one picture. */
const PANNED_PIXELS = 40;

/** The screen of a board with so many cards. */
function showBoard(cards: number) {
  const state = Y.encodeStateAsUpdate(createBoardOf(cards).doc);
  const board = openHostedBoard({ self: PERSON, clock: systemClock, state: () => state, push() {} });
  const root = document.createElement('main');
  root.style.height = '100vh';
  document.body.replaceChildren(root);
  mountBoardPage(root, board, { personPubkey: PERSON }, { clock: systemClock, drafts: createDrafts() });
  const { id } = board.snapshot().records[0] as { readonly id: string };
  let changes = 0;

  return {
    root,
    /** Gives the milliseconds until the card has its new title, and all is in its place. */
    async change(): Promise<number> {
      document.body.replaceChildren(root);
      root.getBoundingClientRect();
      await new Promise((resolve) => setTimeout(resolve, SETTLING_MS));
      const title = `Changed: ${++changes}.`;
      const begin = performance.now();
      await board.dispatch({ type: 'updateRecordFields', id, patch: { title } });
      root.getBoundingClientRect();
      const milliseconds = performance.now() - begin;
      if (!root.textContent.includes(title)) throw new Error('The change was not drawn');
      return milliseconds;
    },
    /** Gives the milliseconds until the other view is drawn. */
    async turnTo(view: BusyView): Promise<number> {
      const begin = performance.now();
      root.querySelector<HTMLElement>(`[aria-label="${view} view"]`)?.click();
      await new Promise(requestAnimationFrame);
      root.getBoundingClientRect();
      return performance.now() - begin;
    },
  };
}

const boards = new Map<number, ReturnType<typeof showBoard>>();

function boardOf(cards: number) {
  const board = boards.get(cards) ?? showBoard(cards);
  boards.set(cards, board);
  return board;
}

const redraw = (cards: number) => boardOf(cards).change();

/** Opens a view of a board of so many cards in place of the other one, and changes a card there. */
async function view(cards: number, name: BusyView): Promise<ViewTime> {
  const board = boardOf(cards);
  const opened = await board.turnTo(name);
  return { opened, changed: await board.change() };
}

/** Pictures in a second while somebody moves across a board of so many cards, or looks at an empty page. */
async function pan(cards: number, seconds: number): Promise<number> {
  document.body.replaceChildren(...(cards > 0 ? [boardOf(cards).root] : []));
  const columns = document.querySelector('.board-columns');
  const lists = [...document.querySelectorAll('.card-list')];
  const nextPicture = () => new Promise(requestAnimationFrame);
  await nextPicture();
  await nextPicture();
  const begin = performance.now();
  let pictures = 0;
  for (; performance.now() - begin < seconds * 1000; pictures++) {
    const way = PANNED_PIXELS * (pictures % 100 < 50 ? 1 : -1);
    columns?.scrollBy(way, 0);
    for (const list of lists) list.scrollBy(0, way);
    await nextPicture();
  }
  return pictures / seconds;
}

Object.assign(globalThis, { redraw, pan, view });
