import type { BoardChats } from '../board-chats.ts';
import { type BoardContext, boardContextLabel } from '../board-contexts.ts';

export type BoardBarProps = {
  readonly text?: string | undefined;
  /** A dialog of the page below dims that page, and the bar with it. */
  readonly isDimmed?: boolean | undefined;
  /** What the person can do with the board on screen, if there is one. */
  readonly board?:
    | {
        choose(): void;
        readonly share: (() => void) | null;
        popOut(): void;
      }
    | null
    | undefined;
};

/** Above the person's boards: to what the one on screen belongs, and the ways to their tasks and into a window of its own. */
export const BoardBar = ({ text, isDimmed, board, showTasks }: BoardBarProps & { showTasks(): void }) => (
  <div class="board-bar" inert={isDimmed}>
    <p id="boardsContext" dir="auto">
      {text}
    </p>
    <button id="boardsTasks" class="link-button" type="button" onClick={showTasks}>
      Room tasks
    </button>
    {board && (
      <button id="boardsAssociate" class="link-button" type="button" onClick={board.choose}>
        Belongs to…
      </button>
    )}
    {board?.share && (
      <button id="boardsShareRoom" class="link-button" type="button" onClick={board.share}>
        Share with this chat
      </button>
    )}
    {board && (
      <button id="boardsPopOut" class="link-button" type="button" onClick={board.popOut}>
        Pop out
      </button>
    )}
  </div>
);

/** What the bar says of the board on screen, or of the list of boards. */
export function boardBarText(
  context: BoardContext | null,
  { current, offersRoomSharing }: Pick<BoardChats, 'current' | 'offersRoomSharing'>,
): string {
  if (context) return boardContextLabel(context);
  const chat = current()?.name;
  if (offersRoomSharing) {
    return chat
      ? `Create a board to share with ${chat}, or choose an existing board.`
      : 'Choose or create a personal board, or link a chat to share it.';
  }
  return chat
    ? `Boards of your own. Open the board for ${chat} from its chat header.`
    : 'Choose or create a board of your own.';
}
