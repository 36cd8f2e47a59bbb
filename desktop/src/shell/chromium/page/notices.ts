/*
 * Turns notice messages into browser notifications and reports their events under the number the
 * notice came with.
 */
import type { LayerPort } from './layer-port.ts';

/** Shows the desktop's notices with the engine's own notifications, under the icon of the page. */
export function startNotices(port: LayerPort): void {
  const shown = new Map<number, Notification>();

  port.on('notice', ({ notice, title, body, silent }) => {
    const icon = document.querySelector<HTMLLinkElement>('link[rel~="icon"]')?.href;
    const notification = new Notification(title, { body, silent, ...(icon && { icon }) });
    const tell = (event: 'show' | 'click' | 'close' | 'failed') => port.send({ is: 'notice', notice, event });
    const end = (event: 'close' | 'failed') => {
      // Whichever of close and failed comes first removes the entry and is told; a second ending
      // finds none and stays silent.
      if (shown.delete(notice)) tell(event);
    };
    shown.set(notice, notification);
    notification.onshow = () => tell('show');
    notification.onclick = () => tell('click');
    notification.onclose = () => end('close');
    notification.onerror = () => end('failed');
  });
  port.on('close-notice', ({ notice }) => shown.get(notice)?.close());
}
