import type { DrawnItem } from '../layer-messages.ts';
import type { LayerPort } from './layer-port.ts';
import { listen } from './listen.ts';
import { isOnSurface } from './surface.ts';

/** Keys held together, such as Control and N. */
export type Chord = {
  readonly ctrl: boolean;
  readonly alt: boolean;
  readonly shift: boolean;
  readonly meta: boolean;
  readonly key: string;
};

/**
 * Editing, zoom and full screen, which the engine does itself once the page has had its say: a drawing board undoes its
 * own strokes. A menu only shows these.
 */
const LEFT_TO_ENGINE = [
  ...['A', 'C', 'V', 'X', 'Y', 'Z', 'Shift+V', 'Shift+Z'].map((keys) => `CmdOrCtrl+${keys}`),
  ...['Plus', '-', '0'].map((keys) => `CmdOrCtrl+${keys}`),
  'F11',
  'Ctrl+Cmd+F',
];

/** With Control or Command these move the caret, select or delete by words and lines. */
const TEXT_KEYS = /^(Arrow.+|Home|End|PageUp|PageDown|Backspace|Delete|Insert|Enter|Tab)$/;

/** Catches the menu's accelerators before the page sees them, and keeps the engine from acting as a web browser. */
export function startAccelerators(port: LayerPort): void {
  const left = LEFT_TO_ENGINE.map((text) => readAccelerator(text, port.platform));
  let caught: readonly { readonly chord: Chord; readonly item: number }[] = [];

  port.on('menu', ({ items }) => {
    caught = withAccelerators(items)
      .map((item) => ({ chord: readAccelerator(item.accelerator, port.platform), item: item.id }))
      .filter(({ chord }) => !left.some((other) => isSameChord(chord, other)));
  });
  const run = (event: KeyboardEvent) => {
    const found = caught.find(({ chord }) => isPressed(chord, event));
    if (!found || !event.isTrusted || event.defaultPrevented || isOnSurface(event)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (!event.repeat) port.send({ is: 'menu', item: found.item });
  };
  // a board in a window of its own has search and help there: the menu would bring the main window to the front
  const isInOwnWindow = window.frameElement?.ownerDocument.URL === 'about:blank';
  if (isInOwnWindow) listenLast(run);
  else listen('keydown', run);
  listenLast((event) => {
    if (isBrowserKey(event, port.platform) && !left.some((chord) => isPressed(chord, event))) event.preventDefault();
  });
}

/** Listens after all listeners that the page has added before the key was pressed. */
const listenLast = (listener: (event: KeyboardEvent) => void) =>
  listen('keydown', () => addEventListener('keydown', listener, { once: true }));

export function readAccelerator(text: string, platform: string): Chord {
  const parts = text.split('+');
  const key = parts.pop() ?? '';
  const mac = platform === 'darwin';
  return {
    ctrl: parts.includes('Ctrl') || (!mac && parts.includes('CmdOrCtrl')),
    alt: parts.includes('Alt'),
    shift: parts.includes('Shift'),
    meta: parts.includes('Cmd') || (mac && parts.includes('CmdOrCtrl')),
    key: key === 'Plus' ? '+' : key.toLowerCase(),
  };
}

/** The keys as a menu shows them: `Ctrl+Shift+Z`, on macOS `⇧⌘Z`. */
export function acceleratorLabel(text: string, platform: string): string {
  const { ctrl, alt, shift, meta, key } = readAccelerator(text, platform);
  const name = key.length > 1 ? key.charAt(0).toUpperCase() + key.slice(1) : key.toUpperCase();
  if (platform === 'darwin') return `${ctrl ? '⌃' : ''}${alt ? '⌥' : ''}${shift ? '⇧' : ''}${meta ? '⌘' : ''}${name}`;
  return [ctrl && 'Ctrl', alt && 'Alt', shift && 'Shift', meta && 'Super', name].filter(Boolean).join('+');
}

export function isPressed(chord: Chord, event: KeyboardEvent): boolean {
  // AltGr types a character, though some systems report it as Control and Alt
  if (event.getModifierState('AltGraph')) return false;
  if (event.ctrlKey !== chord.ctrl || event.altKey !== chord.alt || event.metaKey !== chord.meta) return false;
  const typed = event.key.toLowerCase();
  // where a sign sits behind Shift depends on the keyboard, so only the sign counts
  if (/^[^a-z0-9]$/.test(chord.key)) return typed === chord.key || (chord.key === '+' && typed === '=');
  if (event.shiftKey !== chord.shift) return false;
  if (typed === chord.key) return true;
  // the digit row without Shift, and keyboards whose letters are not Latin
  if (/^\d$/.test(chord.key)) return event.code === `Digit${chord.key}`;
  return typed > '\x7f' && event.code === `Key${chord.key.toUpperCase()}`;
}

const isSameChord = (one: Chord, other: Chord) =>
  one.key === other.key &&
  one.ctrl === other.ctrl &&
  one.alt === other.alt &&
  one.shift === other.shift &&
  one.meta === other.meta;

/** Whether a browser would take the key for its own windows, tabs, history or tools. */
function isBrowserKey({ key, altKey, ctrlKey, metaKey, shiftKey }: KeyboardEvent, platform: string): boolean {
  if (/^(F\d+|Browser.+)$/.test(key)) return !(altKey && key === 'F4'); // Alt+F4 closes the window
  if (platform === 'darwin') return metaKey && !TEXT_KEYS.test(key);
  if (ctrlKey && altKey) return false; // on many keyboards these keys type a character
  if (altKey) return /^(ArrowLeft|ArrowRight|Home|[a-z])$/i.test(key);
  if (shiftKey && key === 'Escape') return true;
  return ctrlKey && (!TEXT_KEYS.test(key) || (shiftKey && key === 'Delete'));
}

const withAccelerators = (items: readonly DrawnItem[]): (DrawnItem & { readonly accelerator: string })[] =>
  items.flatMap((item) => [
    ...(item.accelerator && item.enabled ? [{ ...item, accelerator: item.accelerator }] : []),
    ...(item.enabled ? withAccelerators(item.submenu) : []),
  ]);
