import { Icon } from '../../../lib/ui/icons.tsx';
import { avatarColourIndex, avatarInitial } from '../../../lib/ui/room-avatar.tsx';

/** The mark of a board. Boards have square marks, rooms and people round ones. A link does not always tell the board's name. */
export const BoardMark = ({ boardId, name }: { readonly boardId?: string; readonly name: string }) => (
  <span class="avatar square" data-colour={boardId && avatarColourIndex(boardId)} aria-hidden="true">
    {name ? avatarInitial(name) : <Icon name="board" />}
  </span>
);
