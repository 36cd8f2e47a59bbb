import { render } from 'preact';
import { enterFirstEpoch } from '../../../lib/board/first-board/enter-first-epoch.ts';
import { makeFirstBoard } from '../../../lib/board/first-board/make-first-board.ts';
import type { BoardsStart } from '../../../lib/board/frame.ts';
import { loadLocalIdentity } from '../../../lib/board/keys/local-identity.ts';
import { openWriter } from '../../../lib/board/session/board-session.ts';
import { openPlosketDatabase } from '../../../lib/board/store/open-database.ts';
import { wipe } from '../../../lib/crypto/bytes.ts';
import { type Attempt, runAttempt } from '../../../lib/flow/attempt.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import { messageOf } from '../../../lib/message-of.ts';
import type { PageHolds } from './embed.ts';
import { BoardList } from './list-view.tsx';
import type { OpenBoardRelays } from './network.ts';
import { createOpenBoards } from './open-boards.ts';
import { listOwnBoards, type OwnBoard, rememberBoardName } from './own-boards.ts';
import { showBoard } from './show-board.tsx';

export type BoardsPageNeeds = {
  readonly clock: Clock;
  readonly locks: LockManager;
  /** Those that a new board may use. */
  readonly relays: readonly string[];
  /** What stands before the "#" of its link. */
  readonly linkBase: string;
  readonly openRelays: OpenBoardRelays;
};

const SIGN_IN = 'Sign in to Quendle to use boards.';
const CLOSED = 'Board connection closed';

/** On a new board. */
const FIRST_LISTS = ['To do', 'Doing', 'Done'];

/** The boards of a person, or the one of them that is open. */
export async function openBoardsPage(
  root: HTMLElement,
  { person }: BoardsStart,
  needs: BoardsPageNeeds,
): Promise<() => PageHolds> {
  root.replaceChildren();
  const say = (text: string) => render(<p class="empty">{text}</p>, root);
  if (!person) {
    say(SIGN_IN);
    return () => ({});
  }
  const { clock, locks, relays, linkBase, openRelays } = needs;
  const lock = ((name, work) => locks.request(name, work)) as Lock;
  const database = await openPlosketDatabase();
  const { secretKey, pubkey: device } = await loadLocalIdentity(database, 'device');
  wipe(secretKey);
  const entering = { person, database, clock, lock, openRelays };
  const open = createOpenBoards({
    person,
    database,
    device,
    clock,
    locks,
    openRelays,
    failed(boardId, error) {
      console.warn('boards: one cannot be read:', error);
      if (shown?.boardId !== boardId) return;
      problem = messageOf(error);
      leave();
    },
  });

  let boards: readonly OwnBoard[] = [];
  let shown: { readonly boardId: string; readonly stop: () => void } | null = null;
  let doing: string | null = null;
  let problem: string | null = null;
  /** One that did not lead onto a board yet. */
  let link = '';

  function drawList(): void {
    if (shown || !person?.current()) return;
    render(
      <BoardList
        boards={boards}
        doing={doing}
        problem={problem}
        link={link}
        open={show}
        make={(name) => void work('Making the board…', (attempt) => makeBoard(attempt, name))}
        enter={(text) => void work('Opening the board…', (attempt) => enterBoard(attempt, text))}
      />,
      root,
    );
  }

  async function showList(): Promise<void> {
    shown?.stop();
    shown = null;
    boards = await listOwnBoards(database, entering.person.pubkey);
    drawList();
  }

  function show(boardId: string): void {
    problem = null;
    shown = { boardId, stop: showBoard(root, { here: open.open(boardId), database, leave }) };
  }

  function leave(): void {
    void showList().then(() => root.querySelector('h1')?.focus());
  }

  async function enterBoard(attempt: Attempt, text: string): Promise<string> {
    link = text;
    const boardId = await enterFirstEpoch(attempt, text, entering);
    link = '';
    return boardId;
  }

  async function makeBoard(attempt: Attempt, name: string): Promise<string> {
    const { boardId } = await makeFirstBoard(attempt, { ...entering, relays, linkBase });
    const session = await openWriter({ boardId, device, database, clock, locks });
    try {
      await session.dispatch({ type: 'setName', name });
      for (const list of FIRST_LISTS) {
        await session.dispatch({ type: 'addColumn', name: list, options: { isDone: list === 'Done' } });
      }
      await rememberBoardName(database, boardId, name);
    } finally {
      await session.close();
    }
    return boardId;
  }

  /** Shows the board that comes of it. */
  async function work(what: string, find: (attempt: Attempt) => Promise<string>): Promise<void> {
    doing = what;
    problem = null;
    drawList();
    try {
      const boardId = await runAttempt(entering.person, find);
      if (boardId) show(boardId);
    } catch (error) {
      problem = messageOf(error);
    }
    doing = null;
    drawList();
  }

  person.signal.addEventListener('abort', async () => {
    shown?.stop();
    say(CLOSED);
    await open.close();
    await database.close();
  });
  await showList();
  void open.sendWaiting(boards.map(({ boardId }) => boardId));
  return () => ({ drafts: hasDrafts(root), saving: open.areSaving, joining: doing !== null });
}

const hasDrafts = (root: HTMLElement): boolean =>
  [...root.querySelectorAll<HTMLInputElement>('input:read-write')].some(
    ({ value, defaultValue }) => value !== defaultValue,
  );
