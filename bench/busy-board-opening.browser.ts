import * as Y from 'yjs';
import { createOwnedBoard } from '../lib/board/create/create-board.ts';
import { openPlosketDatabase } from '../lib/board/store/open-database.ts';
import { runAttempt } from '../lib/flow/attempt.ts';
import { pause, systemClock } from '../lib/flow/clock.ts';
import { createLife } from '../lib/flow/life.ts';
import { createKeyValueStore } from '../lib/storage/key-value-store.ts';
import { createTextSize } from '../plosket/src/appearance/text-size.ts';
import { createTheme } from '../plosket/src/appearance/theme.ts';
import { FEWEST_CARDS } from '../plosket/src/boards/kept-look.ts';
import { createBoardNetwork } from '../plosket/src/boards/network.ts';
import { startBoardsApp } from '../plosket/src/page/boards-app.tsx';
import '../web/styles/tokens.css';
import '../web/styles/components.css';
import '../web/styles/board.css';
import { boardPerson } from './board-person.ts';
import { createBoardOf } from './busy-board-content.ts';

const person = boardPerson(new Uint8Array(32).fill(7));
const place = { relays: ['wss://relay.example/'], webOrigin: null, linkBase: 'https://quendle.example/j/' };
const openRelays = createBoardNetwork(systemClock);

/** Gives the person a board with so many cards. */
async function make(cards: number): Promise<void> {
  const database = await openPlosketDatabase();
  const lock = <T>(_name: string, work: () => Promise<T>) => work();
  const needs = { person, database, clock: systemClock, lock, fetch: fetch.bind(globalThis), openRelays, ...place };
  const boardId = await runAttempt(person, (attempt) => createOwnedBoard(attempt, { name: `${cards} cards` }, needs));
  if (!boardId) throw new Error('The board was not made');
  const bytes = Y.encodeStateAsUpdate(createBoardOf(cards).doc);
  await database.write(['device', 'docState'], async (all) => {
    await all.device.put({ id: `ui:board-name:${boardId}`, value: `${cards} cards` });
    await all.ofBoard(boardId).put('docState', { boardId, bytes, throughSeq: 0 });
  });
  await database.close();
}

const untilDrawn = <T>(find: () => T | null | undefined): Promise<T> =>
  new Promise((resolve) => {
    const look = () =>
      void requestAnimationFrame(() => {
        const found = find();
        if (found) setTimeout(() => resolve(found));
        else look();
      });
    look();
  });

/** How a large board looks first is kept once nobody has changed it for a moment. */
async function untilKept(): Promise<void> {
  const database = await openPlosketDatabase();
  const find = () => database.read(['device'], ({ device }) => device.startingWith('ui:first-look:'));
  while ((await find()).length === 0) await pause(systemClock, 100);
  await database.close();
}

/** Presses the board in the list of all boards. Gives the milliseconds until its first cards are drawn. */
async function open(cards: number, isFirst = false): Promise<number> {
  const root = document.body.appendChild(document.createElement('main'));
  const { close, current, signal } = createLife();
  window.history.replaceState(null, '', '#/');
  root.style.height = '100vh';
  const store = createKeyValueStore(() => localStorage);
  await startBoardsApp(
    root,
    { person: { ...person, current, signal } },
    {
      clock: systemClock,
      locks: navigator.locks,
      fileServers: [],
      textSize: createTextSize(document.documentElement, store),
      theme: createTheme(document.documentElement, store),
      openRelays,
      storage: { iosTab: false, installable: false, isInstalled: false },
      ...place,
    },
  );
  const name = `${cards} cards`;
  const row = await untilDrawn(() =>
    [...root.querySelectorAll<HTMLElement>('.board-list .row-title')].find(({ textContent }) => textContent === name),
  );
  const begin = performance.now();
  row.click();
  await untilDrawn(() => root.querySelector('.card-title'));
  const milliseconds = performance.now() - begin;
  if (isFirst && cards >= FEWEST_CARDS) await untilKept();
  // nothing of the board stays in memory
  await close();
  root.remove();
  return milliseconds;
}

Object.assign(globalThis, { make, openBoard: open });
