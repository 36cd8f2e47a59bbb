import { type BoardContext, boardContextLabel } from '../board-contexts.ts';

type BoardBarProps = {
  readonly context: BoardContext;
  choose(): void;
  readonly share: (() => void) | null;
  popOut(): void;
};

/** Above a board: where it belongs, and the way into a window of its own. */
export const BoardBar = ({ context, choose, share, popOut }: BoardBarProps) => (
  <div class="board-bar">
    <p id="boardsContext" dir="auto">
      {boardContextLabel(context)}
    </p>
    <button id="boardsAssociate" class="link-button" type="button" onClick={choose}>
      Belongs to…
    </button>
    {share && (
      <button id="boardsShareRoom" class="link-button" type="button" onClick={share}>
        Share with this chat
      </button>
    )}
    <button id="boardsPopOut" class="link-button" type="button" onClick={popOut}>
      Pop out
    </button>
  </div>
);
