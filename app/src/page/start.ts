/*
 * Builds what surrounds the chat page and joins it to the page: status line, unread count,
 * commands, and the desktop menu or the browser's search key. Actions go into one map from command
 * name to function, which the menu and the key handler both use. The page's callbacks change
 * `room` and `hasAccount`, and the menu's state is worked out from these whenever it is asked for.
 * When the stores report a problem, no chat page is created, and the map holds just the text sizes
 * and the shortcuts.
 */
import type { Endpoints } from '../../../lib/config/endpoints.ts';
import type { QuendleDesktop } from '../../../lib/desktop-bridge.ts';
import { systemClock } from '../../../lib/flow/clock.ts';
import { EMPTY_STATE, type MenuCommand, MUTE_LENGTHS, NOTIFY_MODES, TEXT_SIZES } from '../../../lib/menu-commands.ts';
import type { PageStores } from '../../../lib/storage/page-stores.ts';
import type { TextSizeSetting } from '../../../lib/ui/kept-text-size.ts';
import { focusedRoomBoard, shownBoards } from '../boards/frame/shown-boards.ts';
import type { CheckResult } from '../diagnostics/check-result.ts';
import type { FollowedRoutes } from '../home-server/follow-routes.ts';
import { createAppBadge } from '../notifications/app-badge.ts';
import { MUTE_SECONDS } from '../notifications/mutes.ts';
import { makingSpace } from '../records/making-space.ts';
import { withWindowRecords } from '../records/window-records.ts';
import type { RoomCommands } from '../room/page-parts.ts';
import { connectDesktopMenu } from '../shell/desktop-menu.ts';
import { createFailureStrip } from '../shell/failure-strip.ts';
import { makeRoomForKeyboard } from '../shell/keyboard-on-screen.ts';
import { byId } from '../shell/page-elements.ts';
import { openShortcuts } from '../shell/shortcuts-sheet.tsx';
import { createStatusLine } from '../shell/status-line.ts';
import { setUpUpdateNotice } from '../shell/update-notice.tsx';
import { createChatPage } from './chat-page.ts';
import { drawStorageProblem } from './storage-problem.tsx';

declare global {
  interface Window {
    /** Only the desktop program's own window has it. */
    readonly quendleDesktop?: QuendleDesktop;
  }
}

export type PageStart = PageStores & {
  readonly routes: FollowedRoutes;
  readonly textSize: TextSizeSetting;
  /** Null when the list of servers cannot be read. */
  readonly endpoints: Endpoints | null;
};

const NO_SPACE =
  'This device has no space left to keep anything. Make space on its disk before you close Quendle: what changes now ' +
  'would be lost.';

/** Begins the page, with everything that it needs of the world. */
export function start({ device, tab, problem, followSpace, wouldLose, textSize, endpoints, routes }: PageStart): void {
  const storage = makingSpace(withWindowRecords(device, tab));
  let diagnose = (_finding?: CheckResult) => {};
  const showFinding = createFailureStrip(byId('failureDiagnostics'), (finding) => diagnose(finding));
  const showStatus = createStatusLine(byId('status'), systemClock, showFinding);
  const commands = new Map<MenuCommand, () => void>();
  const { quendleDesktop: desktop } = window;
  // A function, so that each press asks again which board is there: first the shown boards, then
  // the room board that has the focus.
  const boards = () => shownBoards(byId('boards')) ?? focusedRoomBoard(document);
  const showBadge = createAppBadge(window);
  // Does nothing until the desktop menu is connected, and stays so in a browser, so the callbacks
  // below can call it at any time.
  let refreshMenu = () => {};
  // Commands look this up when they run, so no entry in the map holds on to an earlier room. While
  // it is null, those that need a room do nothing.
  let room: RoomCommands | null = null;
  let hasAccount = false;
  for (const size of TEXT_SIZES) commands.set(`text-size-${size}`, () => textSize.choose(size));
  textSize.listen(() => refreshMenu());

  if (problem) {
    drawStorageProblem(byId('start'), problem, () => location.reload());
    if (desktop) setUpUpdateNotice({ element: byId('updateNotice'), desktop, mayLoseWork: () => false });
  } else {
    if (!endpoints) showStatus({ kind: 'problem', text: 'The list of servers cannot be read.' });
    followSpace((isFull) => showStatus({ kind: 'problem', text: isFull ? NO_SPACE : '', lasts: 'space' }));
    const page = createChatPage({
      storage,
      wouldLose,
      tab,
      endpoints,
      routes,
      textSize,
      clock: systemClock,
      window,
      showStatus,
      // The parameter hides the outer map of the same name: these are the commands of a room.
      offer(commands) {
        room = commands;
        refreshMenu();
      },
      // With 3 unread messages the title is "(3) Quendle", with 0 it is "Quendle".
      unreadChanged(count) {
        // the engine writes titles down: no name may stand here
        document.title = count > 0 ? `(${count}) Quendle` : 'Quendle';
        if (desktop) desktop.setUnread(count);
        else showBadge(count);
      },
      accountChanged(isThere) {
        hasAccount = isThere;
        refreshMenu();
      },
    });
    diagnose = page.diagnose;
    commands.set('new-room', page.newRoom);
    commands.set('open-link', page.openLink);
    // Set only if the page has it, because `codes` in the menu's state asks the map for this key.
    if (page.joinCode) commands.set('join-code', page.joinCode);
    commands.set('call', () => room?.call());
    commands.set('settings', () => page.showDestination('settings'));
    commands.set('show-chats', () => page.showDestination('chats'));
    commands.set('show-people', () => page.showDestination('people'));
    commands.set('show-boards', () => page.showDestination('boards'));
    // A board that takes the search returns something truthy, and then the page's own find does
    // not run.
    commands.set('find', () => boards()?.search() || page.find());
    commands.set('search', () => {
      if (boards()?.search() || !room) return;
      // what is found is shown in the conversation
      page.showDestination('chats');
      room.search();
    });
    // Both the room and its `invite` may be absent. The menu's state tests the same two things, as
    // it does for `addAgent`.
    commands.set('invite', () => room?.invite?.());
    commands.set('agent', () => room?.addAgent?.());
    commands.set('room-info', () => room?.details());
    commands.set('leave', () => room?.leaveRoom());
    for (const level of NOTIFY_MODES) commands.set(`notify-${level}`, () => room?.notifications.choose(level));
    for (const length of MUTE_LENGTHS) {
      commands.set(`mute-${length}`, () => room?.notifications.muteFor(MUTE_SECONDS[length]));
    }
    commands.set('unmute', () => room?.notifications.muteFor(null));
    commands.set('pin', () => room?.pin());
  }
  commands.set('shortcuts', () => {
    const shown = boards();
    if (shown) shown.showShortcuts();
    else openShortcuts(window);
  });

  if (desktop) {
    // Spreading null adds no keys, so without a room the call, leave, notify and mute entries keep
    // their values from `EMPTY_STATE`.
    const ofRoom = () => ({
      room: room !== null,
      search: room !== null,
      invite: Boolean(room?.invite),
      agent: Boolean(room?.addAgent),
      ...(room && { call: room.callLabel, leaveLabel: room.leaveLabel }),
      ...(room && { notify: room.notifications.level, muted: room.notifications.mute !== null }),
      pinned: room?.isPinned === true,
      people: hasAccount,
      codes: commands.has('join-code'),
    });
    refreshMenu = connectDesktopMenu({
      desktop,
      commands,
      state: () => ({ ...EMPTY_STATE, ...ofRoom(), textSize: textSize.current }),
      later: (run, milliseconds) => void setTimeout(run, milliseconds),
    });
  } else {
    makeRoomForKeyboard(window);
    window.addEventListener('keydown', (event) => {
      const { key, ctrlKey, metaKey, altKey, shiftKey } = event;
      // Exactly one of Ctrl and Meta must be down: with neither or both, the two are equal and the
      // key is let through. Without a room the browser's own find opens, as `preventDefault` is
      // not reached.
      if (!room || key.toLowerCase() !== 'f' || ctrlKey === metaKey || altKey || shiftKey) return;
      event.preventDefault();
      commands.get('search')?.();
    });
  }
  // a press before this would be lost
  byId('shell').inert = false;
}
