import { MUTE_LABELS, MUTE_LENGTHS, NOTIFY_LABELS, NOTIFY_MODES } from '../../../lib/menu-commands.ts';
import type { MenuItem, MenuSections } from '../../../lib/ui/menu.tsx';
import { MUTE_SECONDS } from './mutes.ts';
import type { RoomNotifications } from './room-notifications.ts';

/** The item that leads to what the person wants to hear of a room. Its id has to be the only one on the page. */
export const notificationsItem = (id: string, notifications: RoomNotifications): MenuItem => ({
  id,
  label: 'Notifications',
  icon: 'bell',
  sections: () => notificationSections(notifications),
});

export const levelItems = ({ level, choose }: Pick<RoomNotifications, 'level' | 'choose'>): readonly MenuItem[] =>
  NOTIFY_MODES.map((mode) => ({ label: NOTIFY_LABELS[mode], checked: mode === level, run: () => choose(mode) }));

export function notificationSections({ mute, muteFor, ...level }: RoomNotifications): MenuSections {
  const levels = levelItems(level);
  if (mute === 'always') return [levels];
  const mutes = MUTE_LENGTHS.map((length) => ({
    label: MUTE_LABELS[length],
    run: () => muteFor(MUTE_SECONDS[length]),
  }));
  return [levels, mute ? [{ label: 'Unmute', run: () => muteFor(null) }] : mutes];
}
