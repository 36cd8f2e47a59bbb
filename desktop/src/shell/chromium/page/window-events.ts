import type { FromLayer } from '../layer-messages.ts';
import type { LayerPort } from './layer-port.ts';
import { listen } from './listen.ts';

type WindowEvent = Extract<FromLayer, { is: 'window' }>['event'];

/** Tells the desktop of window events that the engine sends only to documents. */
export function startWindowEvents(port: LayerPort): void {
  const tell = (event: WindowEvent) => port.send({ is: 'window', event });
  let place = '';

  /** Nothing tells that a window was moved, but the pointer comes back into it afterwards. */
  const look = () => {
    const now = `${screenX} ${screenY} ${outerWidth} ${outerHeight}`;
    if (now !== place) tell('moved');
    place = now;
  };
  listen('resize', look);
  listen('pointerover', look);
  listen('focus', (event) => {
    if (event.target !== window) return;
    look();
    tell('focus');
  });
  listen('blur', (event) => event.target === window && tell('blur'));
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'visible') tell('shown');
  });
  // the empty page with which the engine begins has no unsent work, and no listener that would answer
  if (port.main && window.origin !== 'null') holdWindow(port, tell);
}

/** Only a page can keep its window open. This does until the desktop has asked what it has to ask. */
function holdWindow(port: LayerPort, tell: (event: WindowEvent) => void): void {
  let on = true;
  let leaving = false;

  port.on('hold', (message) => {
    on = message.on;
  });
  navigation.addEventListener('navigate', (event) => {
    const { destination, downloadRequest } = event;
    if (destination.sameDocument || downloadRequest !== null) return;
    if (!destination.url.startsWith(`${window.origin}/`)) {
      event.preventDefault();
      port.send({ is: 'outside', url: destination.url });
      return;
    }
    // the page goes elsewhere by itself: only its own objections count, and they come right after this event
    leaving = true;
    setTimeout(() => {
      leaving = false;
    });
  });
  listen('beforeunload', (event) => {
    const isOwnDoing = leaving;
    leaving = false;
    if (!on || isOwnDoing) return;
    event.preventDefault();
    tell('held');
  });
}
