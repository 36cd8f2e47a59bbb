import { render } from 'preact';
import { BOARD_LINKS } from '../../../../lib/config/endpoints.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { listBoardContexts } from '../board-contexts.ts';
import { BOARDS_CHANNEL, type SharedBoard, sharedBoards } from '../shared-here.ts';

export type BoardsInChatNeeds = {
  /** Above the conversation. */
  readonly element: HTMLElement;
  /** Shows where a link to a board leads. */
  open(link: string): void;
};

/** Leads to the boards that belong to the chat: those that were shared there, and the person's own. */
export function showBoardsInChat(room: OpenRoom, { element, open }: BoardsInChatNeeds): void {
  const { session, person, page, access } = room;
  if (!person.pubkey || access?.policy?.quiet) return;
  const account = person.pubkey;
  const shared = session.channel(BOARDS_CHANNEL);

  function boards(): readonly SharedBoard[] {
    const told = sharedBoards(shared.messages());
    const own = listBoardContexts(person.records, account)
      .filter((board) => board.room?.id === session.roomId && !told.some(({ boardId }) => boardId === board.boardId))
      .map(({ boardId, boardName: name }) => ({ boardId, name, invitation: `${BOARD_LINKS}#/b/${boardId}` }));
    return [...told, ...own];
  }

  page.stage.whileShown(room, (shown) => {
    const draw = () => render(<BoardsInChat boards={boards()} open={open} />, element);
    shown.onClose(shared.onChange(draw));
    // the person may come from a board that they have just given to this chat
    element.ownerDocument.addEventListener('shell:destination', draw, { signal: shown.signal });
    shown.onClose(() => render(null, element));
    draw();
  });
}

type BoardsInChatProps = { readonly boards: readonly SharedBoard[]; open(link: string): void };

const BoardsInChat = ({ boards, open }: BoardsInChatProps) =>
  boards.length === 0 ? null : (
    <nav class="call-line" aria-label="Boards in this chat">
      <p>Boards in this chat</p>
      {boards.map(({ boardId, name, invitation }) => (
        <button key={boardId} class="link-button" type="button" dir="auto" onClick={() => open(invitation)}>
          {name}
        </button>
      ))}
    </nav>
  );
