import type { MenuRole } from '../shell.ts';
import type { Session } from './connection.ts';

export type StandardItemNeeds = {
  /** The page of the window in which the item was chosen. */
  readonly page: Session;
  readonly platform: string;
  /** Closes that window the way a person does. */
  close(): void;
  quit(): void;
};

/** Items that run the engine's own editing commands of the same names. So pasting needs no permission to read the clipboard. */
const EDITING: readonly MenuRole[] = [
  'undo',
  'redo',
  'cut',
  'copy',
  'paste',
  'pasteAndMatchStyle',
  'delete',
  'selectAll',
];

type Key = { readonly key: string; readonly code: string; readonly number: number };

/** The engine has no command for zooming, but listens to its keys. */
const ZOOM: Partial<Record<MenuRole, Key>> = {
  resetZoom: { key: '0', code: 'Digit0', number: 48 },
  zoomIn: { key: '=', code: 'Equal', number: 187 },
  zoomOut: { key: '-', code: 'Minus', number: 189 },
};

const CONTROL = 2;
const COMMAND = 4;

/** Carries out a standard item of a menu. Items that only macOS has do nothing. */
export async function runStandardItem(role: MenuRole, needs: StandardItemNeeds): Promise<void> {
  const { page, platform, close, quit } = needs;
  const zoom = ZOOM[role];
  if (EDITING.includes(role)) await page.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [role] });
  else if (zoom) await pressKey(page, zoom, platform === 'darwin' ? COMMAND : CONTROL);
  else if (role === 'togglefullscreen')
    await changeState(page, (now) => (now === 'fullscreen' ? 'normal' : 'fullscreen'));
  else if (role === 'minimize') await changeState(page, () => 'minimized');
  else if (role === 'close') close();
  else if (role === 'quit') quit();
}

async function pressKey(page: Session, { key, code, number }: Key, modifiers: number): Promise<void> {
  // without a native code the key ends at the page
  const event = { key, code, modifiers, windowsVirtualKeyCode: number, nativeVirtualKeyCode: number };
  await page.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...event });
  await page.send('Input.dispatchKeyEvent', { type: 'keyUp', ...event });
}

type State = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

async function changeState(page: Session, next: (now: State | undefined) => State): Promise<void> {
  const { windowId, bounds } = await page.send('Browser.getWindowForTarget');
  await page.send('Browser.setWindowBounds', { windowId, bounds: { windowState: next(bounds.windowState) } });
}
