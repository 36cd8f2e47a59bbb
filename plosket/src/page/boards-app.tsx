import { render } from 'preact';
import type { BoardsStart } from '../../../lib/board/frame.ts';
import { loadLocalIdentity } from '../../../lib/board/keys/local-identity.ts';
import type { BoardPerson } from '../../../lib/board/ports.ts';
import { createRelayPace } from '../../../lib/board/relays/budget.ts';
import { listDeviceBoards, UNTITLED } from '../../../lib/board/store/boards-here.ts';
import { openPlosketDatabase } from '../../../lib/board/store/open-database.ts';
import { wipe } from '../../../lib/crypto/bytes.ts';
import { createKeptFileStore } from '../../../lib/files/kept-files.ts';
import { type Attempt, runAttempt } from '../../../lib/flow/attempt.ts';
import { type Clock, every } from '../../../lib/flow/clock.ts';
import { createLife, type Life } from '../../../lib/flow/life.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import type { WebOrigin } from '../../../lib/links/own-links.ts';
import { createDialogQueue } from '../../../lib/ui/dialog-queue.ts';
import type { TextSizeSetting } from '../../../lib/ui/kept-text-size.ts';
import { followNewerVersion } from '../../../lib/ui/newer-version.ts';
import type { ThemeSetting } from '../appearance/theme.ts';
import { createDrafts } from '../board/drafts.ts';
import { openKeptView } from '../board/kept-view.ts';
import type { OtherBoards } from '../board/options.ts';
import { readInvitation } from '../boards/invitation.ts';
import { keepDrafts } from '../boards/kept-drafts.ts';
import { readFirstLook } from '../boards/kept-look.ts';
import type { OpenBoardRelays } from '../boards/network.ts';
import { createOpenBoards } from '../boards/open-boards.ts';
import { createOtherBoards } from '../boards/other-boards.ts';
import { mayLetGo, type PageHolds } from '../boards/page-holds.ts';
import type { OwnAccount, PersonBoards, ShownScreen } from '../boards/person-boards.ts';
import { openSavedBoards } from '../boards/saved-boards.ts';
import { askForLastingStorage, type StorageEnvironment } from '../boards/storage-warning.ts';
import { untilIdle } from '../boards/until-idle.ts';
import { createWaysIn } from '../boards/ways-in.ts';
import { showJoin } from '../join/join-screen.tsx';
import { showBoardsList } from '../list/boards-list.tsx';
import { showNewBoard } from '../make/new-board.tsx';
import { NOT_HERE, notOpened, showBoardProblem } from '../open/board-problem.tsx';
import { openBoardScreen } from '../open/open-board.tsx';
import { entitle } from '../words/window-title.ts';
import { boardAddressIn, parseBoardRoute } from './route.ts';
import { StopScreen } from './stop-screen.tsx';
import { createToast } from './toast.ts';

export type BoardsAppNeeds = {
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
  /** What people get of that link depends on it. */
  readonly webOrigin: WebOrigin;
  readonly openRelays: OpenBoardRelays;
  readonly storage: StorageEnvironment;
};

const SCREENS = { list: showBoardsList, new: showNewBoard, join: showJoin } as const;

/** The time between two looks for boards whose keeper has something to bring. */
const GO_ON_MS = 30_000;

export type RunningBoards = {
  /** What would be lost if the page went away now. */
  holds(): PageHolds;
  /** Resolves when what was asked for is stored. */
  settled(): Promise<unknown>;
  openInvitation(link: string): void;
};

/** Owns the page while a person's boards are on it. Resolves when their first screen is shown. */
export async function startBoardsApp(
  root: HTMLElement,
  { person, invitation, isMoved, ...host }: BoardsStart & { readonly person: BoardPerson },
  needs: BoardsAppNeeds,
  account: OwnAccount | null = null,
): Promise<RunningBoards> {
  const { ownerDocument: document } = root;
  const window = document.defaultView as Window & typeof globalThis;
  render(null, root);
  root.replaceChildren();
  const { clock, locks, relays, fileServers, textSize, theme, linkBase, webOrigin, openRelays, storage } = needs;
  const life = createLife();
  const lock = ((name, work) => locks.request(name, work)) as Lock;
  const database = await openPlosketDatabase();
  life.onClose(database.close);
  const { secretKey, pubkey: device } = await loadLocalIdentity(database, 'device');
  wipe(secretKey);
  const fetch: typeof window.fetch = (...request) => window.fetch(...request);
  const entering = { person, database, clock, lock, openRelays, fetch };
  const drafts = createDrafts();
  const kept = keepDrafts({ drafts, database, person: person.pubkey, clock, life });
  const saved = openSavedBoards({ ...entering, relays, fileServers });
  const pace = createRelayPace(clock);
  const open = createOpenBoards({
    person,
    database,
    device,
    clock,
    locks,
    lock,
    fetch,
    keptFiles: createKeptFileStore({ clock }),
    openRelays,
    pace,
    saved,
    // words on a board that is not on screen go along with it, and others stay with this window
    mayLetGo(boardId) {
      const hasWords = boardId === shownBoard && drafts.all().some((draft) => draft.boardId === boardId);
      return mayLetGo({ ...readHolds(), drafts: hasWords });
    },
    restore: kept.restore,
    failed(boardId, error) {
      console.warn('boards: one cannot be read:', error);
      if (shownBoard !== boardId) return;
      showBoardProblem(boards, notOpened(UNTITLED));
    },
  });
  life.onClose(open.close);
  const holds = new Set<() => PageHolds>();
  const readHolds = () => [...holds].map((read) => read()).reduce(eitherHolds, {});

  /** What fills the page, until something else does. */
  let shown: Life | null = null;
  let shownBoard: string | null = null;
  let isMovedHere = isMoved === true;

  function fill(): Life {
    void shown?.close();
    shownBoard = null;
    shown = createLife();
    return shown;
  }

  const dialogs = createDialogQueue(document);
  followNewerVersion(window, { dialogs, signal: life.signal });
  let others: OtherBoards | null = null;
  const boards: PersonBoards = {
    current: life.current,
    signal: life.signal,
    onClose: life.onClose,
    document,
    person,
    device,
    database,
    clock,
    lock,
    fetch,
    openRelays,
    pace,
    relays,
    fileServers,
    linkBase,
    webOrigin,
    textSize,
    theme,
    drafts,
    dialogs,
    saved,
    ways: createWaysIn({
      entering,
      locks,
      relays,
      linkBase,
      arrived: () => void askForLastingStorage(database, storage, clock.nowMs()),
    }),
    open,
    account,
    storage,
    host,
    get others() {
      others ??= createOtherBoards(boards);
      return others;
    },
    invitation: null,
    madeForChat: null,
    removed: null,
    openInvitation(link) {
      const address = link && boardAddressIn(link);
      if (!address) boards.invitation = (link && readInvitation(link)) || 'broken';
      boards.go(address || '#/join');
    },
    hold(read) {
      holds.add(read);
      return () => void holds.delete(read);
    },
    show({ title, focus = 'h1', view }): ShownScreen {
      const { current, signal, onClose } = fill();
      const redraw = () => {
        if (current()) render(view(), root);
      };
      entitle(document, title);
      render(null, root);
      redraw();
      root.querySelector<HTMLElement>(focus)?.focus({ preventScroll: true });
      return { current, signal, onClose, redraw };
    },
    go(address) {
      if (window.location.hash === address) void route();
      else window.location.hash = address;
    },
    announce: createToast(document, clock),
  };
  boards.hold(() => ({ ...open.holds(), drafts: kept.unkept().length > 0 }));

  /** What was typed is shown for copying, and nothing else goes on. */
  function stop(why: 'closed' | 'updated'): void {
    if (!life.current()) return;
    const { encrypting = false } = readHolds();
    const lost = kept.unkept();
    // a person who signs out may have chosen to leave nothing on this device
    const words = why === 'closed' ? drafts.all() : lost;
    for (const dialog of document.querySelectorAll('dialog')) dialog.close();
    void shown?.close();
    void life.close();
    let said = '';
    const draw = () =>
      render(
        <StopScreen
          why={why === 'updated' && words.length > 0 ? 'updated, with words' : why}
          words={words}
          isKept={lost.length === 0}
          wasSealing={encrypting}
          said={said}
          copied={(text) => {
            said = text;
            draw();
          }}
          reload={() => {
            // the person has said that the words may go: the engine need not ask again
            holds.clear();
            window.location.reload();
          }}
        />,
        root,
      );
    render(null, root);
    draw();
    const heading = root.querySelector('h1');
    entitle(document, heading?.textContent);
    heading?.focus();
  }

  /** The way to the screen that was asked for last. A screen that has to wait is not shown once the person has gone elsewhere. */
  let way: Life | null = null;

  async function route(): Promise<void> {
    void way?.close();
    way = createLife();
    await runAttempt(way, goTo);
  }

  async function goTo(attempt: Attempt): Promise<void> {
    const to = parseBoardRoute(window.location.hash);
    if (to.is !== 'board') return SCREENS[to.is](boards, attempt);
    const { boardId } = to;
    if (shownBoard === boardId) return;
    const { pubkey } = boards.person;
    const reading = Promise.all([
      listDeviceBoards(database, { person: pubkey, device }),
      openKeptView(database, { person: pubkey, boardId }),
      readFirstLook({ database, locks }, boardId),
    ]);
    const [here, keptView, firstLook] = await attempt.step(reading);
    const known = here.find((board) => board.boardId === boardId);
    if (!known) return showBoardProblem(boards, NOT_HERE);
    const { onClose } = fill();
    shownBoard = boardId;
    onClose(openBoardScreen(boards, root, { boardId, name: known.name, isMoved: isMovedHere, keptView, firstLook }));
    isMovedHere = false;
  }

  life.onClose(() => way?.close());
  life.onClose(every(clock, GO_ON_MS, () => void (document.hidden || boards.ways.goOn())));
  window.addEventListener('hashchange', () => void route(), { signal: life.signal });
  person.signal.addEventListener('abort', () => stop('closed'));
  life.onClose(database.onClosed(() => stop('updated')));
  if (invitation !== undefined) {
    const address = boardAddressIn(invitation);
    if (!address) boards.invitation = readInvitation(invitation) ?? 'broken';
    window.history.replaceState(null, '', address ?? '#/join');
  }
  await route();
  // what could not go out before the program closed goes now, whatever is on screen
  void untilIdle()
    .then(() => listDeviceBoards(database, { person: person.pubkey, device }))
    .then(open.goOn)
    .catch((error) => life.current() && console.warn('boards: some may still wait to be sent:', error));
  return {
    holds: readHolds,
    settled: () => Promise.all([open.settled(), kept.settled()]),
    openInvitation: boards.openInvitation,
  };
}

function eitherHolds(one: PageHolds, other: PageHolds): PageHolds {
  const names = Object.keys({ ...one, ...other }) as (keyof PageHolds)[];
  return Object.fromEntries(names.map((name) => [name, Boolean(one[name] || other[name])]));
}
