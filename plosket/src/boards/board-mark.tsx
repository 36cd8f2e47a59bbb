import { Icon } from '../../../lib/ui/icons.tsx';
import { avatarColourIndex, avatarInitial } from '../../../lib/ui/room-avatar.tsx';

/** Boards have square marks, rooms and people round ones. Nobody learns from each link what its board is called. */
export const BoardMark = ({ boardId, name }: { readonly boardId?: string; readonly name: string }) => (
  <span class="avatar square" data-colour={boardId && avatarColourIndex(boardId)} aria-hidden="true">
    {name ? avatarInitial(name) : <Icon name="board" />}
  </span>
);
