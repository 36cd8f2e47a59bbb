import * as Y from 'yjs';
import { openPlosketDatabase } from '../lib/board/store/open-database.ts';
import { systemClock } from '../lib/flow/clock.ts';
import { mountBoardPage } from '../plosket/src/board/board-page.tsx';
import { createDrafts } from '../plosket/src/board/drafts.ts';
import { openBoardHere } from '../plosket/src/boards/board-here.ts';
import '../web/styles/tokens.css';
import '../web/styles/components.css';
import '../web/styles/board.css';
import { createLargeBoard } from './large-board.ts';

const [DEVICE, PERSON] = ['cd'.repeat(32), 'ab'.repeat(32)] as const;

/** A board that has just come on screen is still being painted. */
const SETTLING_MS = 250;

/** Until a picture is drawn in which all is as wanted. */
const untilDrawn = (isAsWanted: () => boolean): Promise<void> =>
  new Promise((resolve) => {
    const look = () => void requestAnimationFrame(() => (isAsWanted() ? setTimeout(resolve) : look()));
    look();
  });

/** The screen of a board with so many edits. Gives what adds a card there, and says how many milliseconds that took. */
async function openBoard(edits: number): Promise<() => Promise<number>> {
  const [boardId, database] = [crypto.randomUUID(), await openPlosketDatabase()];
  const bytes = Y.encodeStateAsUpdate(createLargeBoard(edits));
  await database.write(['docState'], (all) => all.ofBoard(boardId).put('docState', { boardId, bytes, throughSeq: 0 }));
  const root = document.createElement('main');
  const here = openBoardHere({
    boardId,
    device: DEVICE,
    database,
    clock: systemClock,
    locks: navigator.locks,
    mayLetGo: () => true,
    serve: async () => null,
    failed(error) {
      throw error;
    },
  });
  await new Promise<void>((resolve) => here.onChange(resolve));
  if (!here.board) throw new Error('The board did not open');
  const options = { clock: systemClock, drafts: createDrafts() };
  mountBoardPage(root, here.board, { personPubkey: PERSON }, options);
  const findField = () => root.querySelector<HTMLInputElement>('.quick-add-form input');
  let added = 0;

  return async () => {
    document.body.replaceChildren(root);
    await untilDrawn(() => findField() !== null);
    await new Promise((resolve) => setTimeout(resolve, SETTLING_MS));
    const field = findField() as HTMLInputElement;
    const title = `One more: ${++added}.`;
    field.value = title;
    field.dispatchEvent(new InputEvent('input', { bubbles: true }));
    const begin = performance.now();
    field.form?.requestSubmit();
    await untilDrawn(() => root.textContent.includes(title));
    return performance.now() - begin;
  };
}

const boards = new Map<number, Promise<() => Promise<number>>>();

async function redraw(edits: number): Promise<number> {
  const board = boards.get(edits) ?? openBoard(edits);
  boards.set(edits, board);
  return (await board)();
}

Object.assign(globalThis, { redraw });
