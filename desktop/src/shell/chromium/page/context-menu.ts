import type { Click } from '../layer-messages.ts';
import type { LayerPort } from './layer-port.ts';
import { listen } from './listen.ts';
import { Menu } from './menu.ts';

/** Asks the desktop for the items of a context menu, in whichever document the click was, and shows them there. */
export function startContextMenu(port: LayerPort): void {
  const menu = new Menu({ platform: port.platform, choose: (item) => port.send({ is: 'context-choice', item }) });

  port.on('context', ({ x, y, items }) => menu.openAt({ x, y }, items));
  listen(
    'contextmenu',
    (event) => {
      if (event.defaultPrevented) return; // the page has a menu of its own there
      event.preventDefault();
      if (event.isTrusted) port.send({ is: 'context', click: describeClick(event) });
    },
    'after the page',
  );
  listen('blur', (event) => {
    if (event.target === window) menu.close();
  });
}

/** Describes the clicked place as the engine's own menu would. The engine never checks spelling, so there are no suggestions. */
function describeClick(event: MouseEvent): Click {
  const path = event.composedPath().filter((node) => node instanceof Element);
  const link = path.find((element) => element.matches('a[href], area[href]'));
  const target = path[0];
  const field = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement ? target : null;
  const editable = target?.matches(':read-write') ?? false;
  const canCopy = field?.type !== 'password' && String(document.getSelection()) !== '';
  return {
    suggestions: [],
    editable,
    canCut: editable && canCopy,
    canCopy,
    canPaste: editable, // only the engine knows the clipboard
    canSelectAll: field ? editable && field.value !== '' : editable,
    link: link ? new URL(link.getAttribute('href') ?? '', link.baseURI).href : '',
    x: event.clientX,
    y: event.clientY,
  };
}
