import { render } from 'preact';
import { messageOf } from '../../../../lib/message-of.ts';
import { type OwnWindow, openOwnWindow } from '../../shell/own-window.ts';
import { type BoardContext, boardContextLabel } from '../board-contexts.ts';
import { type BoardsView, type BoardsViewNeeds, createBoardsView } from '../frame/boards-view.tsx';

/** Boards of one person that stand in windows of their own. */
export type BoardWindows = {
  /**
   * `leave` ends what is being written on the board where it was, and gives its address. Gives false when the board has a window
   * already.
   */
  open(board: BoardContext, leave: () => Promise<string>): Promise<boolean>;
  hasPendingEdits(): boolean;
  /** Ends their person. What shows words that nobody has stored stays. */
  stop(): void;
  close(): void;
};

export type BoardWindowsNeeds = Pick<
  BoardsViewNeeds,
  'me' | 'clock' | 'chats' | 'chooseChat' | 'openAccount' | 'failed'
> & {
  readonly page: Window;
  /** Shows the board in the page again. Rejects when something there is not finished. */
  comeBack(address: string): Promise<void>;
};

const FEATURES = 'popup,width=1180,height=800';
const BLOCKED = 'Your browser blocked the board window. Allow pop-ups for Quendle, then try again.';

export function createBoardWindows(needs: BoardWindowsNeeds): BoardWindows {
  const { page, comeBack, ...ofViews } = needs;
  const windows = new Map<OwnWindow, BoardsView>();

  function show(own: OwnWindow, board: BoardContext, moved: string): void {
    let said = '';
    const view = createBoardsView({
      ...ofViews,
      moved,
      changed: draw,
      left: () => void own.close(),
    });

    async function goBack(): Promise<void> {
      try {
        await comeBack(await view.prepareMove());
        page.focus();
        await own.close();
      } catch (error) {
        said = messageOf(error);
        draw();
      }
    }
    function draw(): void {
      render(
        [
          <div key="bar" class="board-bar" inert={view.hasDialog}>
            <h1 dir="auto">{boardContextLabel(view.context ?? board)}</h1>
            <p role="status">{said}</p>
            <button class="link-button" type="button" onClick={() => void goBack()}>
              Return to workspace
            </button>
          </div>,
          view.frame,
        ],
        own.body,
      );
    }
    own.body.className = 'boards-pane';
    windows.set(own, view);
    own.onClose(() => {
      windows.delete(own);
      view.close();
      render(null, own.body);
    });
    draw();
  }

  return {
    async open(board, leave) {
      const known = [...windows].find(([, { context }]) => context?.boardId === board.boardId);
      if (known) {
        known[0].window.focus();
        return false;
      }
      // the engine writes titles down: no name may stand here
      const own = openOwnWindow(page, { title: 'Board · Quendle', features: FEATURES });
      if (!own) throw new Error(BLOCKED);
      try {
        const address = await leave();
        if (own.current()) show(own, board, address);
      } catch (error) {
        await own.close();
        throw error;
      }
      return own.current();
    },
    hasPendingEdits: () => [...windows.values()].some((view) => view.hasPendingEdits()),
    stop() {
      for (const [own, view] of windows) if (!view.stop()) void own.close();
    },
    close() {
      for (const own of windows.keys()) void own.close();
    },
  };
}
