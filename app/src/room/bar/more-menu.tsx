import { Icon } from '../../../../lib/ui/icons.tsx';
import { MenuButton, type MenuItem } from '../../../../lib/ui/menu.tsx';
import { notificationsItem } from '../../notifications/notifications-menu.ts';
import type { RoomNotifications } from '../../notifications/room-notifications.ts';

export type MoreMenuActions = {
  search(): void;
  details(): void;
  invite(): void;
  readonly notifications: RoomNotifications;
  /** For good, not only off the screen. */
  leaveRoom(): void;
};

/** What else there is to do with a room. A small window has its buttons here. */
export const MoreMenu = ({ search, details, invite, notifications, leaveRoom }: MoreMenuActions) => (
  <MenuButton
    id="roomMoreMenu"
    label="More"
    class="icon-button"
    sections={() => {
      const isSmall = window.matchMedia('(width < 600px)').matches;
      const inBar: readonly MenuItem[] = [{ label: 'Search in room', icon: 'search', run: search }];
      return [
        [
          { label: 'Room info', icon: 'info', run: details },
          ...(isSmall ? inBar : []),
          { label: 'Invite people…', icon: 'link', run: invite },
          notificationsItem('roomNotifications', notifications),
        ],
        [{ label: 'Leave room…', icon: 'leave', danger: true, run: leaveRoom }],
      ];
    }}
  >
    <Icon name="more" />
  </MenuButton>
);
