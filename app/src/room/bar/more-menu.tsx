import { Icon } from '../../../../lib/ui/icons.tsx';
import { MenuButton, type MenuItem } from '../../../../lib/ui/menu.tsx';
import type { RoomCall } from '../../calls/room-call.ts';
import { notificationsItem } from '../../notifications/notifications-menu.ts';
import type { RoomNotifications } from '../../notifications/room-notifications.ts';

export type MoreMenuActions = {
  search(): void;
  details(): void;
  invite(): void;
  readonly notifications: RoomNotifications;
  /** Leads to those that people here offer. Null where nobody does. */
  addAgent(): (() => void) | null;
  /** Puts the room above the others, or back among them. */
  pin(): void;
  isPinned(): boolean;
  /** For good, not only off the screen. */
  leaveRoom(): void;
  readonly call: Pick<RoomCall, 'action' | 'toggleScreenShare'>;
};

/** What else there is to do with a room. A small window has its buttons here. */
export const MoreMenu = ({
  search,
  details,
  invite,
  addAgent,
  notifications,
  leaveRoom,
  call,
  ...more
}: MoreMenuActions) => (
  <MenuButton
    id="roomMoreMenu"
    label="More"
    class="icon-button"
    sections={() => {
      const isSmall = window.matchMedia('(width < 600px)').matches;
      const agents = addAgent();
      const inBar: readonly MenuItem[] = [{ label: 'Search in room', icon: 'search', run: search }];
      // whoever is on a call has a button there
      const mayShare = call.action !== 'leave' && 'getDisplayMedia' in navigator.mediaDevices;
      const share: readonly MenuItem[] = [
        { label: 'Share screen', icon: 'screen', run: () => call.toggleScreenShare() },
      ];
      return [
        [
          { label: 'Room info', icon: 'info', run: details },
          ...(isSmall ? inBar : []),
          ...(mayShare ? share : []),
          { label: 'Invite people…', icon: 'link', run: invite },
          ...(agents ? [{ label: 'Add an agent…', icon: 'agent', run: agents } as const] : []),
        ],
        [
          notificationsItem('roomNotifications', notifications),
          { label: more.isPinned() ? 'Unpin' : 'Pin', icon: 'pin', run: more.pin },
        ],
        [{ label: 'Leave room…', icon: 'leave', danger: true, run: leaveRoom }],
      ];
    }}
  >
    <Icon name="more" />
  </MenuButton>
);
