/*
 * Checks the menu by drawing it as text, so that a whole menu can be compared in one line. Most
 * tests give `build` a page state, which passes through `sanitiseRoomMenuState` into the template,
 * and read the result with `drawAll` or go through all its items with `flatten`. The last test
 * uses `createAppMenu` itself, with a fake shell whose log shows what reached the window and in
 * which order.
 */
import { expect, test } from 'vitest';
import { MENU_COMMANDS, type MenuCommand } from '../../lib/menu-commands.ts';
import { type AppMenuParts, buildAppMenuTemplate, createAppMenu, sanitiseRoomMenuState } from './app-menu.ts';
import { createFakeShell } from './shell/fake-shell.ts';
import type { MainWindow, MenuItem } from './shell/shell.ts';

/**
 * With these four flags every item of the Room menu is enabled. What is left out takes its
 * default, such as `Start call` and the standard text size.
 */
const ROOM = { room: true, search: true, invite: true, agent: true };
const RELAY = { available: true, status: 'off', wanted: false } as const;

function build(platform: string, state: unknown = ROOM, more: Partial<AppMenuParts> = {}) {
  const nothing = () => {};
  const given = { state: sanitiseRoomMenuState(state), run: nothing, about: nothing, reportAbuse: nothing };
  // `more` comes last, so a test can replace the idle `run` or add `missing` and the parts of the
  // relay.
  return buildAppMenuTemplate({ platform, appName: 'Quendle', ...given, ...more });
}

/** `*` before a marked item, `(…)` around a disabled one, `<role>`, `[…]` around a menu inside. */
function draw(item: MenuItem): string {
  // A separator has neither label nor role and would otherwise be drawn as `<undefined>`.
  if (item.type === 'separator') return '—';
  // The label wins over the role: the same role `close` is `Close window` in the File menu and
  // `<close>` in the Window menu.
  const name = item.label ?? `<${item.role}>`;
  const text = [`${item.checked ? '*' : ''}${name}`, item.accelerator].filter(Boolean).join(' ');
  const inside = item.submenu ? `${text} [${item.submenu.map(draw).join(', ')}]` : text;
  // Only an explicit `false` counts, since items without `enabled` can be chosen.
  return item.enabled === false ? `(${inside})` : inside;
}

/** The menus by their names, and the items of each in one line. */
const drawAll = (menus: readonly MenuItem[]) =>
  Object.fromEntries(menus.map(({ label, submenu }) => [label, submenu?.map(draw).join(', ')]));

/**
 * Each item comes before those of its own submenu, at any depth.
 */
const flatten = (items: readonly MenuItem[]): MenuItem[] =>
  items.flatMap((item) => [item, ...flatten(item.submenu ?? [])]);

test('the desktop process takes only known values from the page’s menu state', () => {
  const said = { room: false, search: true, pinned: true, call: 'Join call', notify: 'off', extra: 1 };
  // Compared as text, so the unknown `extra` must be gone and even the order of the keys counts.
  // Without a room `search` and `pinned` fall to false and `notify` has no key, while `call` is
  // kept.
  expect(JSON.stringify(sanitiseRoomMenuState(said))).toBe(
    '{"room":false,"people":false,"codes":false,"call":"Join call","search":false,"invite":false,"agent":false,"pinned":false,"muted":false,"textSize":"standard","leaveLabel":"Leave room…"}',
  );
  const nothing = sanitiseRoomMenuState(undefined);
  // The last one holds near misses: `'true'` is a text, `End call` is no known label, and the
  // leave label lacks its ellipsis.
  const useless = [7, 'room', null, [], { room: 'true', call: 'End call', leaveLabel: 'Leave private chat' }];
  for (const value of useless) expect(sanitiseRoomMenuState(value)).toEqual(nothing);
  const full = {
    room: true,
    people: true,
    codes: true,
    call: 'Leave call',
    search: true,
    invite: true,
    agent: true,
    pinned: true,
    notify: 'mentions',
    muted: true,
    textSize: 'huge',
    leaveLabel: 'Leave private chat…',
  };
  expect(sanitiseRoomMenuState(full)).toEqual(full);
});

test('the menu of an open room', () => {
  // `Join with a code…` is there although the state has no `codes`: `createAppMenu` turns that
  // into `missing`, and `build` goes straight to the template.
  expect(drawAll(build('linux', { ...ROOM, invite: false, notify: 'all', textSize: 'large' }))).toEqual({
    File: 'New room CmdOrCtrl+N, Open an invite link…, Join with a code…, —, Settings… Ctrl+,, —, Close window',
    Edit: '<undo>, <redo>, —, <cut>, <copy>, <paste>, <pasteAndMatchStyle>, <delete>, —, <selectAll>',
    View: 'Chats CmdOrCtrl+1, Boards CmdOrCtrl+3, —, Find a chat or room CmdOrCtrl+K, Room info CmdOrCtrl+I, —, Text size [Standard, *Large, Huge], —, <resetZoom>, <zoomIn>, <zoomOut>, —, <togglefullscreen>',
    Room: 'Start call, Search in room CmdOrCtrl+F, (Invite people…), Add an agent…, —, Notifications [*Every message, Only mentions and replies, Nothing, Use my default, —, Mute for 1 hour, Mute for 8 hours, Mute for 1 day, Mute for 1 week], Pin, —, Leave room…',
    Window: '<minimize>, <close>',
    Help: 'Keyboard shortcuts CmdOrCtrl+/, Report abuse, About this preview',
  });
});

test('the menu leaves out commands that the program does not have', () => {
  // Everything but three kinds of command is missing. Notifications then goes as a whole, because
  // its submenu is left empty, and no menu begins or ends with a separator.
  const missing = new Set(MENU_COMMANDS.filter((command) => !/^(new-room|search|text-size)/.test(command)));
  expect(drawAll(build('linux', ROOM, { missing }))).toMatchObject({
    File: 'New room CmdOrCtrl+N, —, Close window',
    View: 'Text size [*Standard, Large, Huge], —, <resetZoom>, <zoomIn>, <zoomOut>, —, <togglefullscreen>',
    Room: 'Search in room CmdOrCtrl+F',
    Help: 'Report abuse, About this preview',
  });
});

test('the menu shows what the room allows, and how the call relay stands', () => {
  const room = (state: unknown) => drawAll(build('linux', state)).Room;
  // Where notifications are off there is nothing to mute, so the submenu ends after the modes even
  // though `muted` is set.
  expect(room({ ...ROOM, notify: 'off', muted: true })).toContain('*Nothing, Use my default]');
  expect(room({ ...ROOM, muted: true, pinned: true })).toContain('Use my default, —, Unmute], Unpin,');
  const closed = build('linux', { people: true });
  // Looks inside Notifications too, whose items must be disabled themselves and not only through
  // their parent.
  expect(flatten(closed.filter(({ label }) => label === 'Room')).filter((item) => item.click && item.enabled)).toEqual(
    [],
  );
  // The bracket at the end belongs to `Room info`, which is disabled without a room.
  expect(drawAll(closed).View).toContain(
    'People CmdOrCtrl+2, Boards CmdOrCtrl+3, —, Find a chat or room CmdOrCtrl+K, (',
  );
  const file = (hostingState: AppMenuParts['hostingState'] & object) =>
    drawAll(build('linux', ROOM, { hostingState, hostingStop: () => {} })).File;
  // A relay that is neither wanted nor starting cannot be stopped; either of the two is enough to
  // enable the item, as the next lines show.
  expect(file(RELAY)).toContain('Call relay on this computer…, (Stop call relay), —');
  expect(file({ ...RELAY, wanted: true })).toContain('…, Stop call relay, —');
  expect(file({ ...RELAY, status: 'starting' })).toContain('…, Stop call relay, —');
});

test('each system has its own names and places', () => {
  expect(Object.keys(drawAll(build('win32')))).toEqual(['&File', '&Edit', '&View', '&Room', '&Window', '&Help']);
  const mac = drawAll(build('darwin'));
  expect(Object.keys(mac)).toEqual(['Quendle', 'File', 'Edit', 'View', 'Room', 'Window', 'Help']);
  expect(mac.Quendle).toBe(
    'About Quendle, —, Settings… Cmd+,, —, <services>, —, <hide>, <hideOthers>, <unhide>, —, <quit>',
  );
  // On macOS the settings stand in the menu with the program's name, and must not appear twice.
  expect(mac.File).not.toContain('Settings');
});

test('the menu’s items send every known command, and no other', () => {
  const sent = new Set<MenuCommand>();
  // Two rounds, because `unmute` and the `mute-…` commands are never in the same menu. `people`
  // and an available relay bring in the commands that would otherwise be left out.
  for (const muted of [false, true]) {
    const state = { ...ROOM, people: true, muted };
    const run = (command: MenuCommand) => void sent.add(command);
    for (const item of flatten(build('linux', state, { run, hostingState: RELAY }))) item.click?.();
  }
  expect([...sent].sort()).toEqual([...MENU_COMMANDS].sort());
});

test('a command raises the window first; the same state twice draws the menu once', async () => {
  const shell = createFakeShell();
  await shell.openMain({} as never, {} as never);
  const drawn: (readonly MenuItem[])[] = [];
  let stops = false;
  // Keeps the fake window's `show` and `send`, which write to the log, but collects each menu that
  // is drawn.
  let window: MainWindow | undefined = { ...(shell.window as MainWindow), menu: (items) => drawn.push(items) };
  const menu = createAppMenu({
    platform: 'linux',
    // Asked at each use, so that the window can be taken away further down.
    window: () => window,
    hosting: { state: () => ({ ...RELAY, wanted: true }) as never, stop: async () => stops },
    hostingFailed: async () => void shell.log.push('relay still runs'),
    about: () => {},
    reportAbuse: () => {},
  });
  // The first `{}` draws although it holds only defaults, as nothing was accepted before. The
  // second is the same, `ROOM` differs, and `extra` is dropped before the comparison: two
  // drawings.
  for (const state of [{}, {}, ROOM, { ...ROOM, extra: 1 }]) menu.accept(state);
  expect(drawn).toHaveLength(2);

  const press = async (label: string) => {
    flatten(drawn.at(-1) ?? [])
      .find((item) => item.label === label)
      ?.click?.();
    // A click hands back no promise, so one turn of the timers lets the work it began come to its
    // end.
    await new Promise((resolve) => setTimeout(resolve));
    // Empties the log as well, so each press gives only its own entries.
    return shell.log.splice(0);
  };
  expect(await press('New room')).toEqual(['show', 'send desktop:menu-command ["new-room"]']);
  expect(await press('Stop call relay')).toEqual(['relay still runs']);
  stops = true;
  expect(await press('Stop call relay')).toEqual([]);
  // An unknown command must leave no trace: an entry would still be in the log at the next press.
  await menu.runMenuCommand('quit' as MenuCommand);
  window = undefined;
  // The item of the old menu can still be clicked, but finds no window to send to.
  expect(await press('New room')).toEqual([]);
});
