import type { VNode } from 'preact';
import type { BoardsFrame, NamedBoard, RoomShare } from '../../../../lib/board/frame.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import { createLife, type Life } from '../../../../lib/flow/life.ts';
import type { SignedInPerson } from '../../account/while-signed-in.ts';
import type { BoardChats } from '../board-chats.ts';
import { type BoardContext, type BoardScope, readBoardContext, saveBoardContext } from '../board-contexts.ts';
import { createBoardPerson } from './board-person.ts';

/** The boards page in a frame of the program, as long as the same person acts here. */
export type BoardsView = {
  /** The board on screen there, and where it belongs. */
  readonly context: BoardContext | null;
  /** Shares that board with its chat, or the one on screen. Null when it cannot be shared. */
  readonly share: (() => void) | null;
  readonly frame: VNode;
  /** A dialog in the frame dims all else there. */
  readonly hasDialog: boolean;
  open(link: string): Promise<void>;
  /**
   * Leaves what is on screen, so that it can open elsewhere, and gives its address within the boards page. Rejects while something there is
   * not finished.
   */
  prepareMove(): Promise<string>;
  showList(): void;
  hasPendingEdits(): boolean;
  /** It could not open, and shows why. */
  readonly hasFailed: boolean;
  /** Its person has gone, and it shows what they had not stored. */
  readonly isStopped: boolean;
  /** Ends its person. Tells whether words stand there now that are to be copied. */
  stop(): boolean;
  /** Before its frame goes. */
  close(): void;
};

export type BoardsViewNeeds = {
  readonly me: SignedInPerson;
  readonly clock: Clock;
  readonly chats: BoardChats;
  /** The address of a board that comes here from another window. */
  readonly moved?: string;
  /** Has the person choose to which chat the board belongs, and goes on with it. Calls `giveUp` when they have chosen none. */
  chooseChat(board: BoardContext, goOn: (chat: BoardScope) => void, giveUp?: () => void): void;
  openAccount(): void;
  /** Another board is on screen, or none. */
  changed(): void;
  /** The person has done with what stood there after the stop. */
  left(): void;
  failed(error: Error): void;
};

const PAGE = `${import.meta.env.BASE_URL}plosket/embedded/index.html`;
const NO_CHAT = 'Choose this board’s chat before assigning a card';

export function createBoardsView(needs: BoardsViewNeeds): BoardsView {
  const { me, clock, chats, moved, chooseChat, openAccount, changed, left, failed } = needs;
  const { pubkey, records } = me;
  let frame: HTMLIFrameElement | null = null;
  let life: Life | null = null;
  let board: NamedBoard | null = null;
  /** For the page that is still on its way. */
  let first: string | null = null;
  let isMoved = moved !== undefined;
  let isStopped = false;
  let hasFailed = false;
  let share: (() => void) | null = null;
  let hasDialog = false;
  const embed = (): BoardsFrame | undefined => frame?.contentWindow?.plosketEmbed;
  const hasPendingEdits = () => embed()?.hasPendingEdits() === true;

  function context(): BoardContext | null {
    if (!board) return null;
    const { boardId, name: boardName } = board;
    return Object.assign({}, readBoardContext(records, pubkey, boardId), { boardId, boardName });
  }

  function roomShare(): RoomShare | null {
    const chat = context()?.room ?? chats.current();
    if (!chat) return null;
    const begun = life;
    return {
      name: chat.name,
      async publish({ boardId, name }, invitation) {
        if (!begun?.current() || board?.boardId !== boardId) {
          throw new Error('Your account or board changed before sharing the board.');
        }
        await chats.shareBoard(chat, { boardId, name, invitation });
      },
    };
  }

  /** The page in the frame may have been loaded anew, and is another one then. */
  function start(): void {
    if (isStopped) {
      left();
      return;
    }
    void life?.close();
    life = createLife();
    if (frame?.contentDocument) followDialogs(frame.contentDocument, life);
    share = null;
    const invitation = first;
    const wasMoved = isMoved;
    [first, isMoved] = [null, false];
    hasFailed = false;
    const started = embed()?.start({
      person: createBoardPerson(me, clock, life),
      ...(invitation && { invitation }),
      isMoved: wasMoved,
      ownName: me.name,
      onBoard(next) {
        // it is told with each change of the board
        if (next?.boardId === board?.boardId && next?.name === board?.name) return;
        board = next;
        keepName();
        changed();
      },
      openAccount,
      async agentRoom() {
        const now = context();
        if (now?.room) return chats.agentRoom(now.room.id);
        return new Promise((resolve, reject) => {
          const giveUp = () => reject(new Error(NO_CHAT));
          if (now) chooseChat(now, ({ id }) => resolve(chats.agentRoom(id)), giveUp);
          else giveUp();
        });
      },
      ...(chats.offersRoomSharing && {
        roomShare,
        onRoomShareReady(next: (() => void) | null) {
          share = next;
          changed();
        },
      }),
      discuss(boardId, card) {
        const now = context();
        const { room } = now ?? {};
        const discussIn = ({ id }: BoardScope) => void chats.discuss(id, boardId, card).catch(failed);
        if (room && chats.rooms().some(({ id }) => id === room.id)) discussIn(room);
        else if (now) chooseChat(now, discussIn);
      },
    });
    // what went wrong is on screen there
    started?.catch(() => {
      hasFailed = true;
    });
  }

  /** The page around a frame gets no event of its dialogs. */
  function followDialogs({ body }: Document, { signal }: Life): void {
    const look = () => {
      const isOpen = [...body.children].some((child) => child.matches('dialog:modal'));
      if (isOpen === hasDialog) return;
      hasDialog = isOpen;
      changed();
    };
    // a dialog at the side becomes one over the page when the window gets narrow
    for (const change of [{ childList: true }, { attributeFilter: ['open'], subtree: true }]) {
      const observer = new MutationObserver(look);
      observer.observe(body, change);
      signal.addEventListener('abort', () => observer.disconnect());
    }
    look();
  }

  /** Where the board belongs is shown with its name, also while it is not open. */
  function keepName(): void {
    const now = context();
    if (now?.room || now?.project) saveBoardContext(records, pubkey, now);
  }

  return {
    get context() {
      return context();
    },
    get share() {
      return share;
    },
    get hasDialog() {
      return hasDialog;
    },
    frame: (
      <iframe
        ref={(element) => {
          frame = element ?? frame;
        }}
        src={PAGE + (moved ?? '')}
        title="Boards"
        allow="clipboard-write"
        referrerpolicy="no-referrer"
        onLoad={start}
      />
    ),
    async open(link) {
      if (life) await embed()?.openInvitation(link);
      else first = link;
    },
    async prepareMove() {
      await embed()?.prepareMove();
      return frame?.contentWindow?.location.hash ?? '';
    },
    showList() {
      if (frame?.contentWindow) frame.contentWindow.location.hash = '#/';
    },
    hasPendingEdits,
    get hasFailed() {
      return hasFailed;
    },
    get isStopped() {
      return isStopped;
    },
    stop() {
      isStopped = hasPendingEdits();
      void life?.close();
      return isStopped;
    },
    close: () => void life?.close(),
  };
}
