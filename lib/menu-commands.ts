/** Every command that a menu item can send to the page, by name. The menu sends nothing else. */
export const MENU_COMMANDS = [
  'new-room',
  'open-link',
  'join-code',
  'settings',
  'show-chats',
  'show-people',
  'show-boards',
  'find',
  'room-info',
  'text-size-standard',
  'text-size-large',
  'text-size-huge',
  'call',
  'search',
  'invite',
  'agent',
  'notify-all',
  'notify-mentions',
  'notify-off',
  'notify-inherit',
  'mute-1h',
  'mute-8h',
  'mute-1d',
  'mute-1w',
  'unmute',
  'pin',
  'leave',
  'shortcuts',
  'call-relay',
] as const;

export type MenuCommand = (typeof MENU_COMMANDS)[number];

/** Keys that send a command when they are pressed together with the command key or Control. */
export const MENU_KEYS = {
  'new-room': 'N',
  settings: ',',
  'show-chats': '1',
  'show-people': '2',
  'show-boards': '3',
  find: 'K',
  'room-info': 'I',
  search: 'F',
  shortcuts: '/',
} as const satisfies Partial<Record<MenuCommand, string>>;

/** How this platform writes the key that is pressed together with those. */
export const commandKey = (platform: string | undefined): string => (platform === 'darwin' ? '⌘' : 'Ctrl');

/** The shortcut of a menu item, such as "Ctrl+I". Browsers keep most of these keys for themselves and leave only the search. */
export function menuKey(
  command: keyof typeof MENU_KEYS,
  desktop: { readonly platform: string } | undefined,
): string | undefined {
  if (!desktop && command !== 'search') return undefined;
  const key = commandKey(desktop?.platform);
  return `${key}${key === '⌘' ? '' : '+'}${MENU_KEYS[command]}`;
}

export const TEXT_SIZES = ['standard', 'large', 'huge'] as const;
export const NOTIFY_MODES = ['all', 'mentions', 'off', 'inherit'] as const;
/** The choices of which messages of a room the person is notified of, as every menu writes them. */
export const NOTIFY_LABELS = {
  all: 'Every message',
  mentions: 'Only mentions and replies',
  off: 'Nothing',
  inherit: 'Use my default',
} as const satisfies Record<(typeof NOTIFY_MODES)[number], string>;
export const MUTE_LENGTHS = ['1h', '8h', '1d', '1w'] as const;
export const MUTE_LABELS = {
  '1h': 'Mute for 1 hour',
  '8h': 'Mute for 8 hours',
  '1d': 'Mute for 1 day',
  '1w': 'Mute for 1 week',
} as const satisfies Record<(typeof MUTE_LENGTHS)[number], string>;
export const CALL_LABELS = ['Start call', 'Join call', 'Leave call'] as const;
export const LEAVE_LABELS = ['Leave room…', 'Leave private chat…'] as const;
export const leaveLabel = (isPrivateChat: boolean): (typeof LEAVE_LABELS)[number] =>
  LEAVE_LABELS[isPrivateChat ? 1 : 0];

/** What the menu allows in the room on screen. */
export type RoomMenuState = {
  readonly room: boolean;
  readonly people: boolean;
  /** This build has a service for short codes that stand for a room. */
  readonly codes: boolean;
  readonly call: (typeof CALL_LABELS)[number];
  readonly search: boolean;
  readonly invite: boolean;
  readonly agent: boolean;
  readonly pinned: boolean;
  readonly notify?: (typeof NOTIFY_MODES)[number];
  readonly muted: boolean;
  readonly textSize: (typeof TEXT_SIZES)[number];
  readonly leaveLabel: (typeof LEAVE_LABELS)[number];
};

/** The menu's state while no person is signed in and no room is open. */
export const EMPTY_STATE: RoomMenuState = Object.freeze({
  room: false,
  people: false,
  codes: false,
  call: 'Start call',
  search: false,
  invite: false,
  agent: false,
  pinned: false,
  muted: false,
  textSize: 'standard',
  leaveLabel: 'Leave room…',
});
