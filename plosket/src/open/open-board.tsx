import { render } from 'preact';
import type { Board } from '../../../lib/board/ports.ts';
import { rememberBoardName, UNTITLED } from '../../../lib/board/store/boards-here.ts';
import type { BoardView } from '../../../lib/board/view.ts';
import { createLife } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { outerLink } from '../../../lib/links/own-links.ts';
import type { MenuItem } from '../../../lib/ui/menu.tsx';
import { boardAddress, openCardIn } from '../board/address.ts';
import { mountBoardPage } from '../board/board-page.tsx';
import type { BoardPageOptions } from '../board/options.ts';
import { createViewChoice, type KeptView } from '../board/view-choice.ts';
import type { BoardOnScreen, BoardPart } from '../boards/board-on-screen.ts';
import type { PersonBoards } from '../boards/person-boards.ts';
import { placesBesideBoards } from '../list/board-search.ts';
import { entitle } from '../words/window-title.ts';
import { BOARD_PARTS } from './board-parts.ts';
import { BoardProblem, noSpace, type Problem, stillOpening } from './board-problem.tsx';
import { showFirstLook, untilSeen } from './first-look.ts';

type Opening = {
  readonly boardId: string;
  /** The last known name of the board. */
  readonly name: string | null;
  /** From another window. */
  readonly isMoved: boolean;
  readonly keptView: KeptView;
  /** What its lists show until the board has been read. */
  readonly firstLook: BoardView | null;
};

/** The wait before a notice that another window, which may hang, has the board. */
const SAID_AFTER_MS = 4_000;

/** Shows a board. Gives the end of that, which leaves it open. */
export function openBoardScreen(boards: PersonBoards, root: HTMLElement, opening: Opening): () => void {
  const { person, database, host, clock } = boards;
  const { boardId, isMoved, keptView } = opening;
  const window = root.ownerDocument.defaultView as Window;
  const isOnLists = createViewChoice(keptView).now.view === 'board' && !openCardIn(window.location.hash, boardId);
  const firstLook = isOnLists ? opening.firstLook : null;
  const after = firstLook ? untilSeen(window, clock) : undefined;
  const here = boards.open.open(boardId, { isMoved, after });
  const life = createLife();
  const changed = createListeners('boards');
  let view: BoardView | null = null;
  let board: Board | null = null;
  let stopShowing = () => {};

  const onScreen: BoardOnScreen = {
    current: life.current,
    signal: life.signal,
    onClose: life.onClose,
    boards,
    boardId,
    here,
    get view() {
      return view;
    },
    get name() {
      return view?.name || opening.name || UNTITLED;
    },
    openPlaces() {},
    redraw: changed.tell,
  };
  const parts = BOARD_PARTS.map((furnish) => furnish(onScreen));

  function hear(next: BoardView): void {
    const known = view?.name;
    view = next;
    host.onBoard?.({ boardId, name: onScreen.name });
    if (!next.name || next.name === known) return;
    rememberBoardName(database, boardId, next.name).catch((error) =>
      console.warn('boards: a name is not kept:', error),
    );
  }

  const mount = (shown: Board) =>
    mountBoardPage(
      root,
      shown,
      { personPubkey: person.pubkey },
      {
        ...joinParts(parts),
        clock,
        keptView,
        otherBoards: boards.others,
        places: () => placesBesideBoards(boards),
        drafts: boards.drafts,
        textSize: boards.textSize,
        theme: boards.theme,
        announce: boards.announce,
        cardLink: (cardId) => outerLink(boards.linkBase + boardAddress(boardId, cardId), boards.webOrigin),
        leave: () => boards.go('#/'),
        onChange: changed.add,
      },
    );

  /** Draws the board anew, as another window may have taken it, or have let it go. */
  function draw(): void {
    if (!here.board && here.needsSpace) explain(noSpace(onScreen.name));
    if (here.board === board) {
      changed.tell();
      return;
    }
    stopShowing();
    board = here.board;
    if (!board) return;
    const stopHearing = board.subscribe(hear);
    const unmount = ahead ? ahead.goOnWith(board) : mount(board);
    ahead = null;
    stopShowing = () => {
      unmount();
      stopHearing();
    };
  }

  /** Shows a text in place of the board, until that is there. */
  function explain(problem: Problem): void {
    ahead?.close();
    ahead = null;
    render(<BoardProblem {...problem} />, root);
  }

  function sayThatItTakesLong(): void {
    if (!board && !here.needsSpace) explain(stillOpening(onScreen.name));
  }

  entitle(root.ownerDocument, onScreen.name);
  render(null, root);
  let ahead = firstLook && !here.board ? showFirstLook(root, firstLook, mount) : null;
  life.onClose(clock.later(sayThatItTakesLong, SAID_AFTER_MS));
  life.onClose(() => ahead?.close());
  life.onClose(() => stopShowing());
  life.onClose(() => host.onBoard?.(null));
  life.onClose(here.onChange(draw));
  draw();
  return () => void life.close();
}

type Joined = Omit<BoardPageOptions, 'clock' | 'drafts'>;

/** What the parts say together. Where only one can answer, the first that does. */
function joinParts(parts: readonly BoardPart[]): Joined {
  const { members } = parts.find((part) => part.members) ?? {};
  const { files } = parts.find((part) => part.files) ?? {};
  const { syncStorage } = parts.find((part) => part.syncStorage) ?? {};
  const { discuss } = parts.find((part) => part.discuss) ?? {};
  const { agents } = parts.find((part) => part.agents) ?? {};
  const { findFalseNames } = parts.find((part) => part.findFalseNames) ?? {};
  return {
    actions: (view) => parts.flatMap(({ actions }) => actions?.(view) ?? []),
    more(view) {
      const items = parts.flatMap(({ more }) => more?.(view) ?? []);
      const ends = ({ danger }: MenuItem) => danger === true;
      return [items.filter((item) => !ends(item)), items.filter(ends)];
    },
    notices: (view) => parts.flatMap(({ notices }) => notices?.(view) ?? []),
    statusNote: (view) => parts.map(({ statusNote }) => statusNote?.(view)).find((note) => note) ?? null,
    statusActions: (view) => parts.flatMap(({ statusActions }) => statusActions?.(view) ?? []),
    statusChip: (view) => parts.map(({ statusChip }) => statusChip?.(view)).find((chip) => chip) ?? null,
    ...(members && { members }),
    cardItems: (cardId) => parts.flatMap(({ cardItems }) => cardItems?.(cardId) ?? []),
    ...(files && { files }),
    ...(syncStorage && { syncStorage }),
    ...(discuss && { discuss }),
    ...(agents && { agents }),
    ...(findFalseNames && { findFalseNames }),
  };
}
