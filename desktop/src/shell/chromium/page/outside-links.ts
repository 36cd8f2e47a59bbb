import type { LayerPort } from './layer-port.ts';
import { listen } from './listen.ts';

/** The schemes of what a page makes itself: files to keep, and empty windows that it writes. */
const OWN_SCHEMES = ['blob:', 'about:', 'javascript:', 'data:'];

/** Hands links that lead out of the program to the desktop, before the engine opens an empty window for them. */
export function startOutsideLinks(port: LayerPort): void {
  const follow = (event: MouseEvent) => {
    const path = event.composedPath().filter((node) => node instanceof Element);
    const link = path.find((element) => element.matches('a[href], area[href]'));
    if (!link || event.defaultPrevented || event.button === 2) return;
    const url = URL.parse(link.getAttribute('href') ?? '', link.baseURI);
    if (!url || OWN_SCHEMES.includes(url.protocol)) return;
    if (url.origin === window.origin && (link.hasAttribute('download') || !opensWindow(link, event))) return;
    event.preventDefault();
    port.send({ is: 'outside', url: url.href });
  };
  listen('click', follow, 'after the page');
  listen('auxclick', follow, 'after the page');
}

const opensWindow = (link: Element, event: MouseEvent) =>
  event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey || link.getAttribute('target') === '_blank';
