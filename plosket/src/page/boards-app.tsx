import { render } from 'preact';
import type { BoardsStart } from '../../../lib/board/frame.ts';
import { loadLocalIdentity } from '../../../lib/board/keys/local-identity.ts';
import { openPlosketDatabase } from '../../../lib/board/store/open-database.ts';
import { wipe } from '../../../lib/crypto/bytes.ts';
import { type Clock, every } from '../../../lib/flow/clock.ts';
import { createLife, type Life } from '../../../lib/flow/life.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import { createDialogQueue } from '../../../lib/ui/dialog-queue.ts';
import type { TextSizeSetting } from '../../../lib/ui/kept-text-size.ts';
import type { ThemeSetting } from '../appearance/theme.ts';
import { createDrafts } from '../board/drafts.ts';
import type { OpenBoardRelays } from '../boards/network.ts';
import { createOpenBoards } from '../boards/open-boards.ts';
import type { PageHolds } from '../boards/page-holds.ts';
import type { PersonBoards, ShownScreen } from '../boards/person-boards.ts';
import { openSavedBoards } from '../boards/saved-boards.ts';
import { createWaysIn } from '../boards/ways-in.ts';
import { showBoardsList } from '../list/boards-list.tsx';
import { openBoardScreen } from '../open/open-board.tsx';
import { parseBoardRoute } from './route.ts';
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
  readonly openRelays: OpenBoardRelays;
};

const SIGN_IN = 'Sign in to Quendle to use boards.';
const CLOSED = 'Board connection closed';
const LIST = '#/';

/** For boards whose keeper has something to bring first. */
const GO_ON_MS = 30_000;

/** Owns the page while somebody's boards are on it. Resolves when their first screen is shown, with what tells how the page stands. */
export async function startBoardsApp(
  root: HTMLElement,
  { person, ...host }: BoardsStart,
  needs: BoardsAppNeeds,
): Promise<() => PageHolds> {
  const { ownerDocument: document } = root;
  const window = document.defaultView as Window & typeof globalThis;
  root.replaceChildren();
  const say = (text: string) => render(<p class="empty">{text}</p>, root);
  if (!person) {
    say(SIGN_IN);
    return () => ({});
  }
  const { clock, locks, relays, fileServers, textSize, theme, linkBase, openRelays } = needs;
  const life = createLife();
  const lock = ((name, work) => locks.request(name, work)) as Lock;
  const database = await openPlosketDatabase();
  life.onClose(database.close);
  const { secretKey, pubkey: device } = await loadLocalIdentity(database, 'device');
  wipe(secretKey);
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
      if (shownBoard !== boardId) return;
      boards.announce('This board couldn’t be opened on this device.');
      boards.go(LIST);
    },
  });
  life.onClose(open.close);
  const holds = new Set<() => PageHolds>();

  /** What fills the page, until something else does. */
  let shown: Life | null = null;
  let shownBoard: string | null = null;

  function fill(): Life {
    void shown?.close();
    shownBoard = null;
    shown = createLife();
    return shown;
  }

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
    relays,
    fileServers,
    linkBase,
    textSize,
    theme,
    drafts: createDrafts(),
    dialogs: createDialogQueue(document),
    saved,
    ways: createWaysIn({ entering, relays, linkBase }),
    open,
    host,
    invitation: null,
    hold(read) {
      holds.add(read);
      return () => void holds.delete(read);
    },
    show({ title, view }): ShownScreen {
      const { current, signal, onClose } = fill();
      const redraw = () => {
        if (current()) render(view(), root);
      };
      document.title = `${title} · Quendle`;
      render(null, root);
      redraw();
      root.querySelector('h1')?.focus({ preventScroll: true });
      return { current, signal, onClose, redraw };
    },
    go(address) {
      if (window.location.hash === address) void route();
      else window.location.hash = address;
    },
    announce: createToast(document, clock),
  };
  boards.hold(() => ({ drafts: boards.drafts.all().length > 0, saving: open.areSaving }));

  async function route(): Promise<void> {
    const to = parseBoardRoute(window.location.hash);
    if (to.is !== 'board') return showBoardsList(boards);
    if (shownBoard === to.boardId) return;
    const { onClose } = fill();
    shownBoard = to.boardId;
    onClose(openBoardScreen(boards, root, to.boardId));
  }

  async function goOn(): Promise<void> {
    if (document.hidden || !(await boards.ways.goOn()) || shownBoard) return;
    await route();
  }

  life.onClose(every(clock, GO_ON_MS, () => void goOn()));
  window.addEventListener('hashchange', () => void route(), { signal: life.signal });
  person.signal.addEventListener('abort', () => {
    void shown?.close();
    void life.close();
    say(CLOSED);
  });
  await route();
  return () => [...holds].map((read) => read()).reduce(eitherHolds, {});
}

function eitherHolds(one: PageHolds, other: PageHolds): PageHolds {
  const names = Object.keys({ ...one, ...other }) as (keyof PageHolds)[];
  return Object.fromEntries(names.map((name) => [name, Boolean(one[name] || other[name])]));
}
