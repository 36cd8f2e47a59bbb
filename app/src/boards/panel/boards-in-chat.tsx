import { render } from 'preact';
import { BOARD_LINKS } from '../../../../lib/config/endpoints.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { listBoardContexts } from '../board-contexts.ts';
import { followSharedBoards } from '../follow-shared-boards.ts';
import { keptBoards } from '../kept-boards.ts';
import { BOARDS_CHANNEL, type SharedBoard } from '../shared-here.ts';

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
  const { clock, random } = page;
  const nip44 = session.participant === account ? person.account.current?.signer.nip44 : undefined;
  const shared = followSharedBoards({
    channel: session.channel(BOARDS_CHANNEL),
    kept: nip44 ? keptBoards({ store: person.records, account, roomId: session.roomId, nip44 }) : null,
    clock,
    random,
    device: session.device,
    hasNewKey: session.epoch > 0,
    signal: room.signal,
  });

  function boards(): readonly SharedBoard[] {
    const told = shared.list();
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
