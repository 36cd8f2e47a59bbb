import { joinBoard } from '../lib/board/join/join-board.ts';
import { retainBoardInvitation } from '../lib/board/link/pending.ts';
import { readSnapshotOffThread } from '../lib/board/snapshot/read-off-thread.ts';
import { openPlosketDatabase } from '../lib/board/store/open-database.ts';
import { BOARDS_DATABASE } from '../lib/board/store/schema.ts';
import { runAttempt } from '../lib/flow/attempt.ts';
import { mountBoardPage } from '../plosket/src/board/board-page.tsx';
import { createDrafts } from '../plosket/src/board/drafts.ts';
import { openBoardHere } from '../plosket/src/boards/board-here.ts';
import { createBoardNetwork } from '../plosket/src/boards/network.ts';
import '../web/styles/tokens.css';
import '../web/styles/components.css';
import '../web/styles/board.css';
import { boardPerson, clockBehind } from './board-person.ts';
import type { SharedBoard } from './shared-board.ts';

/** In milliseconds. */
export type JoiningTime = {
  /** From "Join" to the first card on screen. */
  readonly card: number;
  /** The board's snapshot alone, read as it was for that. */
  readonly snapshot: number;
};

type Reading = Parameters<typeof readSnapshotOffThread>;

const untilDrawn = (selector: string): Promise<void> =>
  new Promise((resolve) => {
    const look = () =>
      void requestAnimationFrame(() => (document.querySelector(selector) ? setTimeout(resolve) : look()));
    look();
  });

async function join({ link, aheadMs }: SharedBoard): Promise<JoiningTime> {
  const [database, clock, person] = [
    await openPlosketDatabase(),
    clockBehind(aheadMs),
    boardPerson(crypto.getRandomValues(new Uint8Array(32))),
  ];
  const openRelays = createBoardNetwork(clock);
  let read: Reading | undefined;
  const readSnapshot = (...how: Reading) => {
    read = how;
    return readSnapshotOffThread(...how);
  };
  const lock = <T>(_name: string, work: () => Promise<T>) => work();
  const needs = { person, database, clock, lock, fetch: fetch.bind(globalThis), openRelays, readSnapshot };
  const boardId = await runAttempt(person, (attempt) => retainBoardInvitation(attempt, link, needs));
  const root = document.createElement('main');
  document.body.replaceChildren(root);

  const begin = performance.now();
  const outcome = await runAttempt(person, (attempt) => joinBoard(attempt, boardId as string, needs));
  if (outcome?.status !== 'joined') throw new Error(`Nobody can join: ${JSON.stringify(outcome)}`);
  const device = await database.read(['device'], (rows) => rows.device.get('identity:key:device'));
  const here = openBoardHere({
    boardId: boardId as string,
    device: String(device?.pubkey),
    database,
    clock,
    locks: navigator.locks,
    mayLetGo: () => false,
    serve: async () => null,
    failed(error) {
      throw error;
    },
  });
  const show = () =>
    here.board && mountBoardPage(root, here.board, { personPubkey: person.pubkey }, { clock, drafts: createDrafts() });
  here.onChange(show);
  await untilDrawn('.card-title');
  const card = performance.now() - begin;

  const [input, given] = read as Reading;
  const relays = openRelays(input.relays);
  const readAt = performance.now();
  const found = await readSnapshotOffThread(input, { ...given, stored: relays.stored });
  const snapshot = performance.now() - readAt;
  if (found.status !== 'found') throw new Error('The snapshot is gone');
  relays.close();
  await here.close();
  await database.close();
  await new Promise((resolve) => {
    indexedDB.deleteDatabase(BOARDS_DATABASE).onsuccess = resolve;
  });
  return { card, snapshot };
}

Object.assign(globalThis, { join });
