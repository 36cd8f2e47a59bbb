import { render, type VNode } from 'preact';
import { BOARDS_DATABASE } from '../../../../lib/board/store/schema.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import { type AccountNetwork, NEEDS_NOSTR } from '../../account/network/account-network.ts';
import type { Person } from '../../account/person.ts';
import { whileSignedIn } from '../../account/while-signed-in.ts';
import { Sprig } from '../../shell/sprig.tsx';
import type { Status } from '../../shell/status-line.ts';
import type { BoardChats } from '../board-chats.ts';
import { type BoardContext, type BoardScope, saveBoardContext } from '../board-contexts.ts';
import { BoardBar, type BoardBarProps, boardBarText } from '../panel/board-bar.tsx';
import { createBoardWindows } from '../panel/board-windows.tsx';
import { openLabelsSheet } from '../panel/labels-sheet.tsx';
import { type BoardsView, createBoardsView } from './boards-view.tsx';

export type BoardsNeeds = {
  /** The place of the program where boards are. */
  readonly place: HTMLElement;
  readonly clock: Clock;
  readonly network: Pick<AccountNetwork, 'nostr' | 'listen'>;
  /** To which boards can belong. */
  readonly chats: BoardChats;
  say(status: Status): void;
  openAccount(): void;
  /** The person looks at something else than a board. */
  showOwnBoards(): void;
  showTasks(): void;
};

const SIGN_IN = 'Boards belong to an account. Sign in to make one, or to open the link to one.';
/** By then, the rooms are there. */
const LATER_MS = 5_000;
const LABELS_SAVED = 'Labels saved on this browser. Board membership is unchanged.';
const MOVED = 'This board is open in its own window. You can open another board here.';
const UNFINISHED = 'Finish what you are writing on your board';

export type ConnectedBoards = {
  /** Shows where a link to a board leads. Whoever is not signed in is asked to, and the link waits for it. */
  open(link: string): void;
  /** Words stand there that nobody has stored. */
  hasPendingEdits(): boolean;
};

/**
 * Shows the boards page to whoever is signed in, from their first look at it on. Whoever has boards on this device has it in any case: what
 * they wrote last may still have to go out.
 */
export function connectBoards(
  person: Person,
  { place, clock, network, chats, say, openAccount, showOwnBoards, showTasks }: BoardsNeeds,
): ConnectedBoards {
  const { ownerDocument: document } = place;
  let isWanted = place.checkVisibility();
  let invitation: string | null = null;

  const failed = ({ message }: Error) => say({ kind: 'problem', text: message });

  function show(content: VNode, { text, isDimmed, board }: BoardBarProps = {}): void {
    const bar = <BoardBar text={text} isDimmed={isDimmed} board={board} showTasks={showTasks} />;
    render([<h1 class="for-ears">Boards</h1>, bar, content], place);
  }

  const here = whileSignedIn(person, (me) => {
    let view: BoardsView | null = null;
    const ofViews = { me, clock, chats, chooseChat: choose, openAccount, failed };
    const windows = createBoardWindows({
      ...ofViews,
      page: document.defaultView as Window,
      async comeBack(address) {
        await view?.prepareMove();
        close();
        view = createView(address);
        showOwnBoards();
        draw();
      },
    });
    const createView = (moved?: string) =>
      createBoardsView({ ...ofViews, changed: draw, left: begin, ...(moved && { moved }) });

    function close(): void {
      view?.close();
      view = null;
      render(null, place);
    }
    function draw(): void {
      if (!isWanted || view?.isStopped) return;
      if (!network.nostr) {
        show(<p class="empty">{NEEDS_NOSTR}</p>);
        return;
      }
      view ??= createView();
      const { context, hasDialog, frame, share } = view;
      const board = context && {
        choose: () => choose(context),
        share,
        popOut: () => void popOut(context).catch(failed),
      };
      show(frame, { text: boardBarText(context, chats), isDimmed: hasDialog, board });
      if (invitation) view.open(invitation).catch(failed);
      invitation = null;
    }
    function choose(context: BoardContext, goOn?: (chat: BoardScope) => void, giveUp?: () => void): void {
      // the board may stand in a window of its own
      document.defaultView?.focus();
      openLabelsSheet(document, {
        life: me,
        chats,
        context,
        needsChat: goOn !== undefined,
        save(next) {
          saveBoardContext(me.records, me.pubkey, next);
          say({ kind: 'done', text: LABELS_SAVED });
          draw();
          if (next.room) goOn?.(next.room);
        },
        closed: () => giveUp?.(),
      });
    }
    async function popOut(context: BoardContext): Promise<void> {
      if (!(await windows.open(context, async () => (await view?.prepareMove()) ?? ''))) return;
      view?.showList();
      say({ kind: 'done', text: MOVED });
    }
    function begin(): void {
      if (!network.nostr) windows.stop();
      if (view?.stop()) return;
      close();
      draw();
    }
    /** The person looks at their boards. */
    function look(): void {
      // what was in the way may be gone, as when the disk was full
      if (view?.hasFailed) close();
      draw();
    }
    me.onClose(close);
    me.onClose(windows.close);
    me.onClose(network.listen(begin));
    draw();
    return { draw, look, hasPendingEdits: () => view?.hasPendingEdits() === true || windows.hasPendingEdits() };
  });

  function draw(): void {
    if (here.current) here.current.draw();
    else {
      show(
        <div class="empty">
          <Sprig />
          <p>{SIGN_IN}</p>
          <button class="primary" type="button" onClick={() => void person.signIn()}>
            Sign in
          </button>
        </div>,
      );
    }
  }
  function want(): void {
    isWanted = true;
    if (!person.current()) return;
    if (here.current) here.current.look();
    else draw();
  }
  const look = ({ detail }: DocumentEventMap['shell:destination']) => {
    // the person's tasks may stand in its place
    if (detail.destination === 'boards' && place.checkVisibility()) want();
  };
  document.addEventListener('shell:destination', look);
  person.onClose(() => document.removeEventListener('shell:destination', look));
  person.onClose(person.account.onChange(() => isWanted && draw()));
  if (isWanted) draw();
  person.onClose(clock.later(() => void hasBoards().then((isSo) => isSo && want()), LATER_MS));
  const hasPendingEdits = () => here.current?.hasPendingEdits() === true;
  person.onClose(person.account.beforeEnd(() => (hasPendingEdits() ? UNFINISHED : null)));
  return {
    hasPendingEdits,
    open(link) {
      invitation = link;
      want();
    },
  };
}

const hasBoards = async () => (await indexedDB.databases()).some(({ name }) => name === BOARDS_DATABASE);
