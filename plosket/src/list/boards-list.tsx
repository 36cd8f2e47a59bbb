import type { PendingApproval } from '../../../lib/board/approval/pending.ts';
import { joinFailureText } from '../../../lib/board/link/refusal.ts';
import { type Attempt, runAttempt } from '../../../lib/flow/attempt.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { boardAddress } from '../board/address.ts';
import { type FoundBoard, findBoards } from '../boards/found-boards.ts';
import { listOwnBoards, type OwnBoard, UNTITLED } from '../boards/own-boards.ts';
import type { PersonBoards } from '../boards/person-boards.ts';
import { keepingQuestion } from '../plain/board-texts.ts';
import { BoardList } from '../plain/list-view.tsx';

/** The boards that somebody has on this device, and the ways to more. */
export async function showBoardsList(boards: PersonBoards): Promise<void> {
  const { database, person, document, ways, open, device } = boards;
  const { asking } = ways;
  let own: readonly OwnBoard[] = [];
  let asked: readonly PendingApproval[] = [];
  let found: readonly FoundBoard[] | null = null;
  let doing: string | null = null;
  let problem: string | null = null;
  /** One that did not lead onto a board yet. */
  let link = '';

  async function read(): Promise<void> {
    [own, asked] = await Promise.all([listOwnBoards(database, person.pubkey), asking.list()]);
    const here = new Set(own.map(({ boardId }) => boardId));
    found = found?.filter(({ boardId }) => !here.has(boardId)) ?? null;
    void open.sendWaiting([...here]);
  }

  await read();
  if (!boards.current()) return;
  const show = (boardId: string) => boards.go(boardAddress(boardId, null));
  const screen = boards.show({
    title: 'Boards',
    view: () => (
      <BoardList
        boards={own}
        asked={asked}
        found={found}
        doing={doing}
        problem={problem}
        link={link}
        open={show}
        make={(name) => void work('Making the board…', (attempt) => ways.make(attempt, { name }))}
        enter={(text) => void enter(text)}
        find={() => void find()}
        openFound={(board) => void openFound(board)}
        importBoard={() => void importBoard().catch(tell)}
        askAgain={({ link: text, descriptor }) =>
          void work('Asking once more…', async () => {
            await asking.ask(text, descriptor);
            return undefined;
          })
        }
        takeBack={(id) => void asking.takeBack(id).catch(tell)}
        forget={(id) => void asking.forget(id).catch(tell)}
      />
    ),
  });
  screen.onClose(asking.onChange(() => void read().then(screen.redraw, tell)));
  screen.onClose(boards.hold(() => ({ joining: doing !== null, drafts: hasDrafts(document) })));

  function tell(error: unknown): void {
    problem = messageOf(error);
    screen.redraw();
  }

  async function enter(text: string): Promise<void> {
    link = text;
    await work('Opening the board…', async (attempt) => {
      const boardId = await ways.enter(attempt, text);
      link = '';
      return boardId;
    });
  }

  async function importBoard(): Promise<void> {
    const [{ openImport }, { readPendingImports, discardPendingImport }] = await Promise.all([
      import('../plain/import-sheet.tsx'),
      import('../../../lib/board/portable/import-request.ts'),
    ]);
    await openImport(document, {
      life: person,
      readPending: () => readPendingImports(database, { person: person.pubkey, device }),
      discard: (request) => runAttempt(person, (attempt) => discardPendingImport(attempt, request, boards)),
      start: (choice) => void work('Importing the board…', (attempt) => ways.import(attempt, choice)),
    });
  }

  async function find(): Promise<void> {
    await work('Reading your list of boards. Your signer may ask you to approve.', async (attempt) => {
      found = await findBoards(attempt, boards);
      return undefined;
    });
    document.getElementById('found-boards')?.focus();
  }

  async function openFound(board: FoundBoard): Promise<void> {
    const { name = UNTITLED, membership } = board;
    const mayKeep = membership.authorityKey !== undefined;
    const answer = mayKeep ? await boards.dialogs.chooseAction(keepingQuestion(name), person) : 'alternative';
    if (answer === 'cancel') return;
    await work('Opening the board…', async (attempt) => {
      const boardId = await ways.openFound(attempt, board, answer === 'confirm');
      found = null;
      return boardId;
    });
  }

  /** Shows the board that comes of it, if any does. */
  async function work(what: string, run: (attempt: Attempt) => Promise<string | undefined>): Promise<void> {
    doing = what;
    problem = null;
    screen.redraw();
    try {
      const boardId = await runAttempt(person, run);
      if (boardId && screen.current()) show(boardId);
    } catch (error) {
      problem = joinFailureText(error, { name: '', isOnline: navigator.onLine });
    }
    doing = null;
    screen.redraw();
  }
}

const hasDrafts = (document: Document): boolean =>
  [...document.querySelectorAll<HTMLInputElement>('#app input:read-write')].some(
    ({ value, defaultValue }) => value !== defaultValue,
  );
