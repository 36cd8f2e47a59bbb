/*
 * Runs the boards page inside one root element, which holds either the list of boards or one open
 * board. Without a person it draws a sign-in line and stops there. Otherwise it opens the database
 * and builds the helpers that share it, then keeps the page's state in local variables that the
 * inner functions change before they redraw. Longer tasks go through one wrapper that sets the
 * busy text, catches failures and shows the board whose id comes back. When the person's signal
 * aborts, the timer, the shown board, the open boards and the database are ended in that order.
 */
import { render } from 'preact';
import type { PendingApproval } from '../../../lib/board/approval/pending.ts';
import type { BoardsStart } from '../../../lib/board/frame.ts';
import { loadLocalIdentity } from '../../../lib/board/keys/local-identity.ts';
import { joinFailureText } from '../../../lib/board/link/refusal.ts';
import { openPlosketDatabase } from '../../../lib/board/store/open-database.ts';
import { wipe } from '../../../lib/crypto/bytes.ts';
import { type Attempt, runAttempt } from '../../../lib/flow/attempt.ts';
import { type Clock, every } from '../../../lib/flow/clock.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { askInDialog } from '../../../lib/ui/action-dialog.tsx';
import type { TextSizeSetting } from '../../../lib/ui/kept-text-size.ts';
import type { ThemeSetting } from '../appearance/theme.ts';
import { createDrafts } from '../board/drafts.ts';
import { keepingQuestion } from './board-texts.ts';
import type { PageHolds } from './embed.ts';
import { type FoundBoard, findBoards } from './found-boards.ts';
import { BoardList, UNTITLED } from './list-view.tsx';
import type { OpenBoardRelays } from './network.ts';
import { createOpenBoards } from './open-boards.ts';
import { listOwnBoards, type OwnBoard } from './own-boards.ts';
import { openSavedBoards } from './saved-boards.ts';
import { shareBoard } from './share-board.ts';
import { showBoard } from './show-board.tsx';
import { createWaysIn } from './ways-in.ts';

/**
 * What the page is given from outside. The clock, the relay opener and the lock manager are handed
 * on to the helpers, while text size and theme only reach a shown board.
 */
export type BoardsPageNeeds = {
  readonly clock: Clock;
  readonly locks: LockManager;
  /** Those that a new board may use. */
  readonly relays: readonly string[];
  /** Those that may keep the person's list of boards. */
  readonly fileServers: readonly string[];
  readonly textSize: TextSizeSetting;
  readonly theme: ThemeSetting;
  /** What stands before the "#" of its link. */
  readonly linkBase: string;
  readonly openRelays: OpenBoardRelays;
};

const SIGN_IN = 'Sign in to Quendle to use boards.';
const CLOSED = 'Board connection closed';

/** For boards whose keeper has something to bring first. */
const GO_ON_MS = 30_000;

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
    // Nothing has been opened at this point, so there is nothing to hold the page for.
    return () => ({});
  }
  const { clock, locks, relays, fileServers, linkBase, openRelays } = needs;
  // The arrow calls request as a method of the lock manager, which the browser requires; passed on
  // bare, it would lose its receiver.
  const lock = ((name, work) => locks.request(name, work)) as Lock;
  const database = await openPlosketDatabase();
  const { secretKey, pubkey: device } = await loadLocalIdentity(database, 'device');
  // Only the public key is needed here, as the name of this device, so the secret bytes are
  // overwritten at once.
  wipe(secretKey);
  // Calls fetch on window each time, because the browser's fetch refuses to run with another
  // object as its receiver.
  const fetch: typeof window.fetch = (...request) => window.fetch(...request);
  const entering = { person, database, clock, lock, openRelays, fetch };
  const saved = openSavedBoards({ ...entering, relays, fileServers });
  const open = createOpenBoards({
    person,
    database,
    device,
    clock,
    locks,
    openRelays,
    saved,
    failed(boardId, error) {
      console.warn('boards: one cannot be read:', error);
      // A board that fails in the background only leaves a line in the console. The person is
      // taken back to the list only when the failed board is the one on screen.
      if (shown?.boardId !== boardId) return;
      // Has to be set before leaving, since the list that is drawn then shows it.
      problem = messageOf(error);
      leave();
    },
  });

  const ways = createWaysIn({ entering, relays, linkBase });
  const { asking } = ways;
  asking.onChange(() => void readList());

  const drafts = createDrafts();
  let boards: readonly OwnBoard[] = [];
  let asked: readonly PendingApproval[] = [];
  let found: readonly FoundBoard[] | null = null;
  let shown: { readonly boardId: string; readonly stop: () => void } | null = null;
  let doing: string | null = null;
  let problem: string | null = null;
  /** One that did not lead onto a board yet. */
  let link = '';

  // For failures of calls that do not run through work, which catches its own.
  function tell(error: unknown): void {
    problem = messageOf(error);
    drawList();
  }

  function drawList(): void {
    // List and board share one root, so a late redraw, say from the timer or an answered request,
    // must not paint over an open board. Nothing is drawn either once the person is no longer
    // current.
    if (shown || !person?.current()) return;
    render(
      <BoardList
        boards={boards}
        asked={asked}
        found={found}
        doing={doing}
        problem={problem}
        link={link}
        open={show}
        make={(name) => void work('Making the board…', (attempt) => ways.make(attempt, { name }))}
        enter={(text) => void enterBoard(text)}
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
      />,
      root,
    );
  }

  async function showList(): Promise<void> {
    shown?.stop();
    // Must be cleared before the list is read, because drawList does nothing while a board counts
    // as shown.
    shown = null;
    await readList();
  }

  /** Some may have come by themselves. */
  async function readList(): Promise<void> {
    [boards, asked] = await Promise.all([listOwnBoards(database, entering.person.pubkey), asking.list()]);
    const here = new Set(boards.map(({ boardId }) => boardId));
    // Boards that have arrived on this device drop out of the found ones: with A and B found and A
    // now here, only B is left. Null stays null, meaning nobody has looked, while an empty list
    // still shows its section.
    found = found?.filter(({ boardId }) => !here.has(boardId)) ?? null;
    drawList();
    // Not awaited, so that the list does not wait for boards to be opened and sent.
    void open.sendWaiting([...here]);
  }

  // Clears the last problem, so that it does not come back with the list later. The board itself
  // may already be open in the background; then the same one is shown again.
  function show(boardId: string): void {
    problem = null;
    const here = open.open(boardId);
    const remove = () => open.remove(boardId);
    shown = {
      boardId,
      stop: showBoard(root, {
        here,
        person: entering.person.pubkey,
        database,
        clock,
        drafts,
        textSize: needs.textSize,
        theme: needs.theme,
        leave,
        remove,
        share: (session) => shareBoard(session, { ...entering, saved }),
      }),
    };
  }

  function leave(): void {
    // Waits until the list is drawn, because its heading does not exist before. Moving the focus
    // there gives keyboard and screen reader users a place to go on from.
    void showList().then(() => root.querySelector('h1')?.focus());
  }

  async function enterBoard(text: string): Promise<void> {
    // Kept before the attempt starts, so that the redraws in between, and a failure, leave the
    // link in its field. It is emptied only after the attempt has gone through.
    link = text;
    await work('Opening the board…', async (attempt) => {
      const boardId = await ways.enter(attempt, text);
      link = '';
      return boardId;
    });
  }

  async function goOn(): Promise<void> {
    // Skips its turn while a task is running or the page is hidden; the next turn comes 30 seconds
    // later. The list is read again only if something came of it.
    if (!doing && !document.hidden && (await ways.goOn())) await readList();
  }

  async function importBoard(): Promise<void> {
    // Both modules are loaded on the first import, not with the page.
    const [{ openImport }, { readPendingImports, discardPendingImport }] = await Promise.all([
      import('./import-sheet.tsx'),
      import('../../../lib/board/portable/import-request.ts'),
    ]);
    await openImport(document, {
      life: entering.person,
      readPending: () => readPendingImports(database, { person: entering.person.pubkey, device }),
      discard: (request) => runAttempt(entering.person, (attempt) => discardPendingImport(attempt, request, entering)),
      // Returns at once, as the sheet is closed by then; progress and failure appear in the list
      // instead.
      start: (choice) => void work('Importing the board…', (attempt) => ways.import(attempt, choice)),
    });
  }

  async function find(): Promise<void> {
    await work('Reading your list of boards. Your signer may ask you to approve.', async (attempt) => {
      found = await findBoards(attempt, { ...entering, saved });
      return undefined;
    });
    // Reached after a failure too, since work does not throw. If nothing was ever found there is
    // no such section, and the focus stays where it is.
    document.getElementById('found-boards')?.focus();
  }

  async function openFound(board: FoundBoard): Promise<void> {
    const { name = UNTITLED, membership } = board;
    const mayKeep = membership.authorityKey !== undefined;
    // The question about keeping only makes sense with an authority key. Without one nothing is
    // asked, and the board is opened with false for keeping, just as when the person picks the
    // alternative.
    const answer = mayKeep ? await askInDialog(document, keepingQuestion(name), entering.person) : 'alternative';
    if (answer === 'cancel') return;
    await work('Opening the board…', async (attempt) => {
      const boardId = await ways.openFound(attempt, board, answer === 'confirm');
      found = null;
      return boardId;
    });
  }

  /** Shows the board that comes of it, if any does. */
  async function work(what: string, run: (attempt: Attempt) => Promise<string | undefined>): Promise<void> {
    // Set before the first drawing, so that the list disables its buttons while the task runs.
    doing = what;
    problem = null;
    drawList();
    try {
      const boardId = await runAttempt(entering.person, run);
      // From here on the board counts as shown, so the drawList at the end leaves it alone. A task
      // that gives undefined ends on the list.
      if (boardId) show(boardId);
    } catch (error) {
      problem = joinFailureText(error, { name: '', isOnline: navigator.onLine });
    }
    doing = null;
    drawList();
  }

  const stopGoingOn = every(clock, GO_ON_MS, () => void goOn());
  person.signal.addEventListener('abort', async () => {
    stopGoingOn();
    shown?.stop();
    say(CLOSED);
    // The open boards work on this database, so they are closed before it.
    await open.close();
    await database.close();
  });
  await showList();
  // Gives a function rather than a value, so that each call reads the state of that moment. Text
  // typed into the list counts only while no board is shown; drafts of boards count at any time.
  return () => ({
    drafts: drafts.all().length > 0 || (!shown && hasDrafts(root)),
    saving: open.areSaving,
    joining: doing !== null,
  });
}

/**
 * A field counts as a draft once its text differs from what it was drawn with. A kept link that
 * was put back into its field is therefore no draft until somebody edits it.
 */
const hasDrafts = (root: HTMLElement): boolean =>
  [...root.querySelectorAll<HTMLInputElement>('input:read-write')].some(
    ({ value, defaultValue }) => value !== defaultValue,
  );
