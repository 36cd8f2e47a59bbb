/** Every command that a menu item can send to the page, by name. Nothing else ever travels from the menu. */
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

/** Pressed together with the command key, or Control, they send a command. */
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

/** How people write the key that goes with those. */
export const commandKey = (platform: string | undefined): string => (platform === 'darwin' ? '⌘' : 'Ctrl');

/** Such as "Ctrl+I", for an item that does the same. A browser keeps most of these keys for itself, and has only the search. */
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
/** What somebody wants to hear of a room, as every menu says it. */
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

/** What the room on screen allows, as the menu shows it. */
export type RoomMenuState = {
  readonly room: boolean;
  readonly people: boolean;
  /** Somebody keeps short codes for rooms. */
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

/** Nobody is signed in, and no room is open. */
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
