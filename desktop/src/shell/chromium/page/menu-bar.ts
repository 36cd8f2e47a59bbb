import type { DrawnItem } from '../layer-messages.ts';
import type { LayerPort } from './layer-port.ts';
import { listen } from './listen.ts';
import { Menu } from './menu.ts';
import { accessKey } from './menu-list.ts';
import { isOnSurface } from './surface.ts';

/** Carries Alt and F10 out of a frame, on the frame's element, to the window that has the menu bar. */
const FROM_FRAME = 'quendle-menu-bar';

declare global {
  interface WindowEventMap {
    [FROM_FRAME]: CustomEvent<unknown>;
  }
}

/** The menu bar of the main window. It stays out of sight until Alt or F10 is pressed. */
export function startMenuBar(port: LayerPort): void {
  let items: readonly DrawnItem[] = [];
  const menu = new Menu({ platform: port.platform, choose: (item) => port.send({ is: 'menu', item }) });
  const open = (letter: string) => {
    if (port.main) menu.openBar(items, letter);
    else window.frameElement?.dispatchEvent(new CustomEvent(FROM_FRAME, { bubbles: true, detail: letter }));
  };
  const hasMenu = (letter: string) =>
    letter.length === 1 && items.some((item) => accessKey(item.label, port.platform) === letter);

  port.on('menu', (message) => {
    // every frame that loads brings the same menu again; a new one has new ids
    if (items[0]?.id !== message.items[0]?.id) menu.close();
    items = message.items;
  });

  // Alt counts when it is let go with nothing else pressed in between: Alt+Tab and AltGr are no request for a menu
  let altAlone = false;
  listen('keydown', (event) => {
    if (isOnSurface(event)) return;
    const { key, altKey, ctrlKey, shiftKey, metaKey } = event;
    const others = ctrlKey || shiftKey || metaKey;
    altAlone = key === 'Alt' && !others && port.platform !== 'darwin';
    const letter = altKey ? key.toLowerCase() : '';
    if (!event.isTrusted || others || !(key === 'F10' || hasMenu(letter))) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    open(letter);
  });
  listen('keyup', (event) => {
    if (event.key !== 'Alt' || !altAlone || !event.isTrusted) return;
    altAlone = false;
    event.preventDefault();
    open('');
  });
  const forget = () => {
    altAlone = false;
  };
  listen('pointerdown', forget);
  listen('blur', (event) => {
    if (event.target !== window) return;
    forget();
    menu.close();
  });
  listen(FROM_FRAME, (event) => open(String(event.detail)));
}
