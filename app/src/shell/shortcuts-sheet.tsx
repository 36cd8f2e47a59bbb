import { commandKey, MENU_KEYS } from '../../../lib/menu-commands.ts';
import { openSheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';

type Shortcut = readonly [keys: string, meaning: string];

/** With the command key: they are the window's menu's. */
const OF_MENU: Readonly<Record<keyof typeof MENU_KEYS, string>> = {
  find: 'Find a chat or room',
  'new-room': 'New room',
  'show-chats': 'Chats',
  'show-people': 'People',
  'show-boards': 'Boards',
  settings: 'Settings',
  search: 'Search in room',
  'room-info': 'Room info',
  shortcuts: 'Keyboard shortcuts',
};

const IN_LISTS: readonly Shortcut[] = [
  ['↑ ↓', 'The room or message above or below'],
  ['Home, End', 'The first or last room'],
  ['→ ←', 'From a room to its menu, and back'],
  ['Enter', 'Open the room, or what can be done with the message'],
];

const WHILE_WRITING: readonly Shortcut[] = [
  ['Enter', 'Send'],
  ['Shift + Enter', 'Begin a new line'],
  ['↑', 'In an empty message: correct your last one'],
  ['Escape', 'Stop correcting'],
];

const onCall = ({ quendleDesktop: desktop }: Window): readonly Shortcut[] => [
  [`${commandKey(desktop?.platform)} + D`, 'Microphone'],
  [`${commandKey(desktop?.platform)} + E`, 'Camera'],
  ['Space', 'Talk for as long as it is held'],
];

/** A browser keeps most of these keys for itself, and has only the search. */
function menuShortcuts({ quendleDesktop: desktop }: Window): readonly Shortcut[] {
  const names = Object.keys(OF_MENU) as (keyof typeof MENU_KEYS)[];
  return names
    .filter((name) => desktop !== undefined || name === 'search')
    .map((name) => [`${commandKey(desktop?.platform)} + ${MENU_KEYS[name]}`, OF_MENU[name]]);
}

/** Says what the keyboard can do. */
export function openShortcuts(window: Window): void {
  openSheet(window.document, {
    id: 'shortcuts',
    label: 'shortcutsTitle',
    focus: '.sheet-head button',
    view: ({ close }) => (
      <SheetPage id="shortcutsTitle" title="Keyboard shortcuts" close={() => close()}>
        <Shortcuts title="Everywhere" rows={menuShortcuts(window)} />
        <Shortcuts title="In the list of rooms and in a conversation" rows={IN_LISTS} />
        <Shortcuts title="While writing" rows={WHILE_WRITING} />
        <Shortcuts title="On a call" rows={onCall(window)} />
      </SheetPage>
    ),
  });
}

const Shortcuts = ({ title, rows }: { readonly title: string; readonly rows: readonly Shortcut[] }) => (
  <section class="shortcuts">
    <h3>{title}</h3>
    <dl>
      {rows.map(([keys, meaning]) => (
        <div key={keys}>
          <dt>{meaning}</dt>
          <dd>
            <kbd>{keys}</kbd>
          </dd>
        </div>
      ))}
    </dl>
  </section>
);
