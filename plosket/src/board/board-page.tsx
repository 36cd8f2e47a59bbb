import { render } from 'preact';
import type { BoardCommand } from '../../../lib/board/commands.ts';
import type { Board } from '../../../lib/board/ports.ts';
import { isHexKey } from '../../../lib/check.ts';
import { createLife } from '../../../lib/flow/life.ts';
import { createDialogQueue } from '../../../lib/ui/dialog-queue.ts';
import { localDateText } from '../words/dates.ts';
import { entitle } from '../words/window-title.ts';
import { boardAddress, openCardIn } from './address.ts';
import { announceOnBoard } from './announce.ts';
import { removeArchiveToast } from './archive/archive-toast.tsx';
import { handleBoardKeys } from './board-keys.ts';
import { openBoardPalette } from './board-palette.ts';
import { cardActivityLine } from './card/activity-line.ts';
import { cardSelector } from './cards/tile.tsx';
import { createColumnActions } from './list-actions.ts';
import type { BoardIdentity, BoardPageOptions } from './options.ts';
import type { BoardPage } from './page.ts';
import { isFiltering, matchesFilter, NO_FILTER, type Planning } from './planning/filter.ts';
import { saveProblem, WAITS_FOR_SPACE } from './refusals.ts';
import { BoardScreen } from './screen.tsx';
import { SEARCH_EVENT } from './search-event.ts';
import { createBoardShower } from './shown-board.ts';
import { createViewChoice } from './view-choice.ts';

/** Shows a board, and follows it. Gives the end of that, which leaves what is drawn as it is. */
export function mountBoardPage(
  root: HTMLElement,
  board: Board,
  identity: BoardIdentity,
  options: BoardPageOptions,
): () => void {
  if (!isHexKey(identity.personPubkey)) throw new Error('Invalid comment author identity');
  const { ownerDocument: document } = root;
  const window = document.defaultView as Window;
  const { boardId } = board;
  const life = createLife();
  const show = createBoardShower();
  /** How the last change went: kept, not kept, or told about beside its own field. */
  let last: { readonly problem?: string; readonly isTold?: boolean } = {};

  const openCardId = () => openCardIn(window.location.hash, boardId);

  const today = () => localDateText(new Date(options.clock.nowMs()));
  const planning: Planning = { filter: NO_FILTER, month: today().slice(0, 7) };

  function shown() {
    const { filter } = planning;
    const person = identity.personPubkey;
    const day = today();
    return show({
      view: board.snapshot(),
      known: options.members?.() ?? [{ pubkey: person, name: 'You' }],
      today: day,
      openCardId: openCardId(),
      ...(isFiltering(filter) && {
        isShown: (card, { labels, members }) => matchesFilter(card, filter, { person, labels, members, today: day }),
      }),
    });
  }

  async function send(command: BoardCommand, isNews = true) {
    last = {};
    removeArchiveToast(document);
    try {
      const line = () => cardActivityLine(board.snapshot(), command, identity.personPubkey, options.clock.nowMs());
      return await board.dispatch(command, isNews ? line() : undefined);
    } catch (error) {
      last = { isTold: true };
      throw error;
    }
  }

  const page: BoardPage = {
    root,
    board,
    identity,
    options,
    drafts: options.drafts,
    dialogs: createDialogQueue(document),
    choice: createViewChoice(options.keptView),
    planning,
    signal: life.signal,
    current: life.current,
    onClose: life.onClose,
    shown,
    send,
    async run(command) {
      try {
        await send(command);
        return true;
      } catch (error) {
        console.warn('boards: a change was not kept:', error);
        last = { problem: saveProblem(error) };
        redraw();
        return false;
      }
    },
    say: (text) => announceOnBoard(root, text),
    open(cardId) {
      window.location.hash = boardAddress(boardId, cardId);
    },
    redraw,
    focus(selector) {
      redraw();
      const element = [...document.querySelectorAll<HTMLElement>(selector)].find((each) => each.checkVisibility());
      element?.focus({ preventScroll: true });
      element?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
      return element !== undefined;
    },
  };
  const columns = createColumnActions(page);

  let isDrawing = false;
  let isDue = false;

  /** A field that goes loses the focus while the board is being drawn, and what it does then may ask for the next drawing. */
  function redraw(): void {
    isDue = true;
    if (isDrawing) return;
    isDrawing = true;
    try {
      while (isDue && life.current()) {
        isDue = false;
        draw();
      }
    } finally {
      isDrawing = false;
    }
  }

  function draw(): void {
    const now = shown();
    const focused = document.activeElement?.closest<HTMLElement>('[data-card-id]')?.dataset.cardId;
    const isUntold = now.view.error !== undefined && !last.isTold;
    const problem = now.view.hasNoSpace ? WAITS_FOR_SPACE : (last.problem ?? (isUntold ? saveProblem() : null));
    const { records, name } = now.view;
    entitle(document, records.find(({ id }) => id === now.openCardId)?.title, name);
    render(<BoardScreen page={page} shown={now} columns={columns} problem={problem} />, root);
    // in another list, the card is a new element
    if (focused && document.activeElement === document.body) {
      root.querySelector<HTMLElement>(cardSelector(focused))?.focus({ preventScroll: true });
    }
  }

  let opened = openCardId();
  function moveTo(): void {
    const before = opened;
    opened = openCardId();
    redraw();
    if (before && !opened) page.focus(cardSelector(before));
    else if (opened && opened !== before) page.focus('#card-detail-heading');
  }

  // what was drawn for another board knows that one
  render(null, root);
  page.say('');
  const search = () => openBoardPalette(page);
  window.addEventListener('hashchange', moveTo, { signal: life.signal });
  window.addEventListener('keydown', (event) => handleBoardKeys(event, page, search), { signal: life.signal });
  const searchAsked = (event: Event) => {
    event.preventDefault();
    search();
  };
  document.addEventListener(SEARCH_EVENT, searchAsked, { signal: life.signal });
  life.onClose(board.subscribe(redraw));
  if (options.onChange) life.onClose(options.onChange(redraw));
  if (options.files) life.onClose(options.files.onChange(redraw));
  return () => void life.close();
}
