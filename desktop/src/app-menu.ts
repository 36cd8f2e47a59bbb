/*
 * Turns what the page says of its room into the menu of the main window, and clicks into commands
 * for the page. A state comes in through `accept`, is cut down to known values and kept; if it
 * differs from the last one, `apply` joins it with the relay's present state and has
 * `buildAppMenuTemplate` make all items anew. `withoutAbsent` then clears away what was left out.
 * A click on a command goes through `runMenuCommand`, which shows the window before it sends. The
 * template is built from its arguments alone, so it can be made for any platform.
 */
import { isRecord } from '../../lib/check.ts';
import type { RelayHostState } from '../../lib/desktop-bridge.ts';
import {
  CALL_LABELS,
  EMPTY_STATE,
  LEAVE_LABELS,
  MENU_COMMANDS,
  MENU_KEYS,
  type MenuCommand,
  MUTE_LABELS,
  MUTE_LENGTHS,
  NOTIFY_LABELS,
  NOTIFY_MODES,
  type RoomMenuState,
  TEXT_SIZES,
} from '../../lib/menu-commands.ts';
import type { RelayHosting } from './call-relay/relay-hosting.ts';
import type { MainWindow, MenuItem } from './shell/shell.ts';

/**
 * The menu of the main window. The page says what its room allows and gets back command names: every label and every
 * command is one of those written here and in the shared lists.
 */
export interface AppMenu {
  /** Draws the menu anew, after the call relay or the window changed. */
  apply(): void;
  /** Takes over the page's state of the room on screen. */
  accept(state: unknown): void;
  runMenuCommand(command: MenuCommand): Promise<void>;
}

export type AppMenuNeeds = {
  readonly platform: string;
  /**
   * Asked anew for each drawing and each command, since the window may be gone or be another one
   * by then.
   */
  window(): MainWindow | undefined;
  readonly hosting: Pick<RelayHosting, 'state' | 'stop'>;
  /** Tells the person that the call relay did not stop. */
  hostingFailed(): Promise<void>;
  about(): void;
  /** Absent where `endpoints.json` names no page for reports. */
  readonly reportAbuse: (() => void) | undefined;
};

export type AppMenuParts = {
  readonly platform: string;
  readonly appName: string;
  readonly state: RoomMenuState;
  run(command: MenuCommand): void;
  about(): void;
  readonly reportAbuse?: (() => void) | undefined;
  /** Items with these commands are left out. */
  readonly missing?: ReadonlySet<MenuCommand>;
  /** Both are there only when this computer can run a call relay. */
  readonly hostingState?: Pick<RelayHostState, 'available' | 'status' | 'wanted'>;
  readonly hostingStop?: () => void;
};

/**
 * One shared object, because `withoutAbsent` knows a separator by its identity: a second `{ type:
 * 'separator' }` would count as an ordinary item.
 */
const SEPARATOR: MenuItem = { type: 'separator' };

export function createAppMenu(needs: AppMenuNeeds): AppMenu {
  const { platform, window, hosting, about, reportAbuse } = needs;
  let state = EMPTY_STATE;
  // The last accepted state as JSON. No state gives an empty text, so the first one is drawn even
  // if it equals the defaults.
  let accepted = '';

  async function runMenuCommand(command: MenuCommand): Promise<void> {
    const main = window();
    // The type says nothing at run time, so a command that is not in the list ends here, as does
    // any command without a window.
    if (!main || !MENU_COMMANDS.includes(command)) return;
    // Waits, so that the window has been shown before the page gets the command.
    await main.show();
    main.send('desktop:menu-command', command);
  }

  async function stopHosting(): Promise<void> {
    if (!(await hosting.stop())) await needs.hostingFailed();
  }

  function apply(): void {
    const hostingState = hosting.state();
    // Without a relay both parts stay away, and with them both items of the File menu.
    const relay = hostingState.available ? { hostingState, hostingStop: () => void stopHosting() } : {};
    const run = (command: MenuCommand) => void runMenuCommand(command);
    // The builder knows nothing of `codes`; here the flag becomes a command to leave out.
    const missing = new Set<MenuCommand>(state.codes ? [] : ['join-code']);
    window()?.menu(
      buildAppMenuTemplate({ platform, appName: 'Quendle', state, run, about, reportAbuse, missing, ...relay }),
    );
  }

  return {
    apply,
    accept(value) {
      const next = sanitiseRoomMenuState(value);
      const key = JSON.stringify(next);
      // Comparing texts works because `sanitiseRoomMenuState` sets its keys in a fixed order. An
      // equal state ends here and the menu is not replaced.
      if (key === accepted) return;
      accepted = key;
      // Must come before `apply`, which reads it.
      state = next;
      apply();
    },
    runMenuCommand,
  };
}

/** Takes over the known values of what the page says, and the defaults for the rest. */
export function sanitiseRoomMenuState(value: unknown): RoomMenuState {
  const given = isRecord(value) ? value : {};
  // Only `true` itself counts, not `1` or `'true'`. Without a room, the flags and the mode that
  // depend on one are dropped whatever the page says.
  const room = given.room === true;
  // Has no default: an unknown mode leaves the key out, and then no mode is marked in the menu.
  const notify = room ? oneOf(NOTIFY_MODES, given.notify) : undefined;
  return {
    room,
    people: given.people === true,
    codes: given.codes === true,
    call: oneOf(CALL_LABELS, given.call) ?? EMPTY_STATE.call,
    search: room && given.search === true,
    invite: room && given.invite === true,
    agent: room && given.agent === true,
    pinned: room && given.pinned === true,
    ...(notify && { notify }),
    muted: room && given.muted === true,
    textSize: oneOf(TEXT_SIZES, given.textSize) ?? EMPTY_STATE.textSize,
    leaveLabel: oneOf(LEAVE_LABELS, given.leaveLabel) ?? EMPTY_STATE.leaveLabel,
  };
}

export function buildAppMenuTemplate(parts: AppMenuParts): readonly MenuItem[] {
  const { platform, appName, state, run, about, reportAbuse, hostingState, hostingStop, missing } = parts;
  const { room } = state;
  const mac = platform === 'darwin';

  // The order matters: `more` may replace the shared key, as the settings do, but never the click.
  // A missing command gives `ABSENT` itself, which is later found by identity.
  const item = (label: string, command: MenuCommand, more: MenuItem = {}): MenuItem =>
    missing?.has(command) ? ABSENT : { label, ...keyOf(command), ...more, click: () => run(command) };
  // Here too `more` comes last, so search, invite and agent can ask for more than an open room.
  const inRoom = (label: string, command: MenuCommand, more: MenuItem = {}) =>
    item(label, command, { enabled: room, ...more });
  const textSize = (label: string, size: RoomMenuState['textSize']) =>
    item(label, `text-size-${size}`, { type: 'radio', checked: state.textSize === size });
  const notify = (mode: NonNullable<RoomMenuState['notify']>) =>
    inRoom(NOTIFY_LABELS[mode], `notify-${mode}`, { type: 'radio', checked: state.notify === mode });
  /** On Windows the letter after the ampersand opens the menu; elsewhere the ampersand would show. */
  const menu = (label: string, submenu: readonly MenuItem[]): MenuItem => ({
    label: platform === 'win32' ? `&${label}` : label,
    submenu,
  });

  // Made once and placed by platform: in the application menu on macOS, in the File menu
  // elsewhere.
  const settings = item('Settings…', 'settings', { accelerator: mac ? 'Cmd+,' : 'Ctrl+,' });
  // A relay that is wanted or still starting can be stopped too. Without a relay state this is
  // `undefined`, hence the comparison with `true` below.
  const relayRuns = hostingState?.wanted || hostingState?.status === 'starting' || hostingState?.status === 'running';
  const relay: MenuItem[] = [];
  if (hostingState?.available) {
    relay.push(item('Call relay on this computer…', 'call-relay'));
    if (hostingStop) relay.push({ label: 'Stop call relay', enabled: relayRuns === true, click: hostingStop });
  }
  // Either the way out of muting or the lengths to choose from, never both. With notifications
  // off, neither is put into the submenu.
  const mute = state.muted
    ? [inRoom('Unmute', 'unmute')]
    : MUTE_LENGTHS.map((length) => inRoom(MUTE_LABELS[length], `mute-${length}`));

  const application: MenuItem = {
    label: appName,
    submenu: [
      { label: `About ${appName}`, click: about },
      SEPARATOR,
      settings,
      SEPARATOR,
      { role: 'services' },
      SEPARATOR,
      { role: 'hide' },
      { role: 'hideOthers' },
      { role: 'unhide' },
      SEPARATOR,
      { role: 'quit' },
    ],
  };

  // The parts are listed with all their separators, and gaps are closed afterwards, so no entry
  // here has to care whether its neighbours are there.
  return withoutAbsent([
    ...(mac ? [application] : []),
    menu('File', [
      item('New room', 'new-room'),
      item('Open an invite link…', 'open-link'),
      item('Join with a code…', 'join-code'),
      ...relay,
      ...(mac ? [] : [SEPARATOR, settings]),
      SEPARATOR,
      { role: 'close', label: 'Close window' },
    ]),
    menu('Edit', [
      { role: 'undo' },
      { role: 'redo' },
      SEPARATOR,
      { role: 'cut' },
      { role: 'copy' },
      { role: 'paste' },
      { role: 'pasteAndMatchStyle' },
      { role: 'delete' },
      SEPARATOR,
      { role: 'selectAll' },
    ]),
    menu('View', [
      item('Chats', 'show-chats'),
      ...(state.people ? [item('People', 'show-people')] : []),
      item('Boards', 'show-boards'),
      SEPARATOR,
      item('Find a chat or room', 'find'),
      inRoom('Room info', 'room-info'),
      SEPARATOR,
      {
        label: 'Text size',
        submenu: [textSize('Standard', 'standard'), textSize('Large', 'large'), textSize('Huge', 'huge')],
      },
      SEPARATOR,
      { role: 'resetZoom' },
      { role: 'zoomIn' },
      { role: 'zoomOut' },
      SEPARATOR,
      { role: 'togglefullscreen' },
    ]),
    menu('Room', [
      inRoom(state.call, 'call'),
      inRoom('Search in room', 'search', { enabled: room && state.search }),
      inRoom('Invite people…', 'invite', { enabled: room && state.invite }),
      inRoom('Add an agent…', 'agent', { enabled: room && state.agent }),
      SEPARATOR,
      {
        label: 'Notifications',
        enabled: room,
        submenu: [...NOTIFY_MODES.map(notify), ...(state.notify === 'off' ? [] : [SEPARATOR, ...mute])],
      },
      inRoom(state.pinned ? 'Unpin' : 'Pin', 'pin'),
      SEPARATOR,
      inRoom(state.leaveLabel, 'leave'),
    ]),
    menu('Window', [{ role: 'minimize' }, { role: 'close' }]),
    menu('Help', [
      item('Keyboard shortcuts', 'shortcuts'),
      reportAbuse ? { label: 'Report abuse', click: reportAbuse } : ABSENT,
      { label: 'About this preview', click: about },
    ]),
  ]);
}

/**
 * A command without a shared key gives an empty object, which adds nothing when spread; `new-room`
 * gives `CmdOrCtrl+N`.
 */
const keyOf = (command: MenuCommand): MenuItem =>
  command in MENU_KEYS ? { accelerator: `CmdOrCtrl+${MENU_KEYS[command as keyof typeof MENU_KEYS]}` } : {};

/** The place of an item that is left out. */
const ABSENT: MenuItem = {};

/** Leaves out absent items, and the separators and submenus that are empty without them. */
function withoutAbsent(items: readonly MenuItem[]): readonly MenuItem[] {
  // Submenus are cleared first, so that one which has just become empty is left out as well.
  // `ABSENT` has no submenu and is passed on uncopied, or the comparison by identity would miss
  // it.
  const present = items
    .map((item) => (item.submenu ? { ...item, submenu: withoutAbsent(item.submenu) } : item))
    .filter((item) => item !== ABSENT && item.submenu?.length !== 0);
  const isItem = (item?: MenuItem) => item !== undefined && item !== SEPARATOR;
  // A separator stays if an item stands right before it and some item follows. Of item, separator,
  // separator, item the second separator goes, since its neighbour is no item; one at the start or
  // the end goes too.
  return present.filter(
    (item, index) => isItem(item) || (isItem(present[index - 1]) && present.slice(index).some(isItem)),
  );
}

/**
 * Compares strictly and gives back the list's own value, so whatever comes out is one of the known
 * ones.
 */
function oneOf<T>(list: readonly T[], value: unknown): T | undefined {
  return list.find((each) => each === value);
}
