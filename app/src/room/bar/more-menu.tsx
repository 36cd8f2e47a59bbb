import type { RoomMenuState } from '../../../../lib/menu-commands.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { MenuButton, type MenuItem } from '../../../../lib/ui/menu.tsx';
import type { RoomBoard } from '../../boards/room-board/room-board.ts';
import type { RoomCall } from '../../calls/room-call.ts';
import { notificationsItem } from '../../notifications/notifications-menu.ts';
import type { RoomNotifications } from '../../notifications/room-notifications.ts';
import { WHAT_LEAVING_DOES } from '../details/leave-room.ts';
import { WHAT_ENDS } from '../endings/end-texts.ts';

export type MoreMenuActions = {
  /** The key that answers for an item. */
  keyOf(command: 'room-info' | 'search'): string | undefined;
  search(): void;
  details(): void;
  /** Null where nobody else can come in. */
  readonly invite: (() => void) | null;
  readonly notifications: RoomNotifications;
  /** Leads to those that people here offer. Null where nobody does. */
  addAgent(): (() => void) | null;
  newTask(): void;
  addToProject(): void;
  /** Puts the room above the others, or back among them. */
  pin(): void;
  isPinned(): boolean;
  /** For good, not only off the screen. */
  leaveRoom(): void;
  readonly leaveLabel: RoomMenuState['leaveLabel'];
  readonly call: Pick<RoomCall, 'isPossible' | 'action' | 'toggleScreenShare'>;
  readonly board: Pick<RoomBoard, 'isOpen' | 'toggle'>;
  /** Gives null where the person may not end it for everybody. */
  endRoom(): (() => void) | null;
};

type MoreMenuProps = MoreMenuActions & {
  /** Whether the bar has room for its own button. */
  isSearchInBar(): boolean;
};

/** What else there is to do with a room. A narrow bar has its buttons here. */
export const MoreMenu = ({
  keyOf,
  search,
  isSearchInBar,
  details,
  invite,
  addAgent,
  notifications,
  leaveRoom,
  leaveLabel,
  endRoom,
  call,
  board,
  ...more
}: MoreMenuProps) => (
  <MenuButton
    id="roomMoreMenu"
    label="More"
    class="icon-button"
    sections={() => {
      const agents = addAgent();
      const end = endRoom();
      const searchItem: MenuItem = { label: 'Search in room', icon: 'search', shortcut: keyOf('search'), run: search };
      const boardItem: MenuItem = { label: 'Board', icon: 'board', run: board.toggle };
      // whoever is on a call has a button there
      const mayShare = call.isPossible && call.action !== 'leave' && 'getDisplayMedia' in navigator.mediaDevices;
      const share: readonly MenuItem[] = [
        { label: 'Share screen', icon: 'screen', run: () => call.toggleScreenShare() },
      ];
      return [
        [
          { label: 'Room info', icon: 'info', shortcut: keyOf('room-info'), run: details },
          ...(isSearchInBar() ? [] : [searchItem, boardItem]),
          ...(mayShare ? share : []),
          ...(invite ? [{ label: 'Invite people…', icon: 'link', run: invite } as const] : []),
          ...(agents ? [{ label: 'Add an agent…', icon: 'agent', run: agents } as const] : []),
          { label: 'New task…', icon: 'task', run: more.newTask },
        ],
        [
          notificationsItem('roomNotifications', notifications),
          { label: 'Add to project…', icon: 'folder', run: more.addToProject },
          { label: more.isPinned() ? 'Unpin' : 'Pin', icon: 'pin', run: more.pin },
        ],
        [
          ...(end
            ? [
                {
                  label: 'End room for everyone…',
                  detail: WHAT_ENDS,
                  icon: 'people',
                  danger: true,
                  run: end,
                } as const,
              ]
            : []),
          { label: leaveLabel, detail: WHAT_LEAVING_DOES, icon: 'leave', danger: true, run: leaveRoom },
        ],
      ];
    }}
  >
    <Icon name="more" />
  </MenuButton>
);
