/*
 * Plays the desktop's end of a `LayerPort` inside a browser page: messages from the part under
 * test land in `sent`, and `tell` calls the listener that the part registered. Shadow roots are
 * recorded as they are attached, so the fixture must exist before the part draws, and `restore`
 * ends the recording.
 */
import { userEvent } from 'vitest/browser';
import type { FromLayer, ToLayer } from '../layer-messages.ts';
import type { LayerPort } from './layer-port.ts';

/** A desktop process for the layer's pieces, and eyes for what they draw out of the page's reach. */
export function createLayerFixture(platform = 'linux') {
  const sent: FromLayer[] = [];
  const listeners = new Map<string, (message: never) => void>();
  const port: LayerPort = {
    main: true,
    platform,
    send: (message) => void sent.push(message),
    // One listener for each kind of message: a second one replaces the first.
    on: (is, listener) => void listeners.set(is, listener),
  };
  const roots: ShadowRoot[] = [];
  const attach = Element.prototype.attachShadow;
  // A `function`, not an arrow, because `this` is the element that gets the root. Even a closed
  // root is returned here, so it can be kept.
  Element.prototype.attachShadow = function (options) {
    const root = attach.call(this, options);
    roots.push(root);
    return root;
  };
  const buttons = () => roots.flatMap((root) => [...root.querySelectorAll('button')]);
  const button = (label: string) => {
    const found = buttons().find(({ textContent }) => textContent?.includes(label));
    if (!found) throw new Error(`No button ${label}`);
    return found;
  };

  return {
    port,
    sent,
    tell: (message: ToLayer) => listeners.get(message.is)?.(message as never),
    button,
    labels: () => buttons().map(({ textContent }) => textContent),
    focused: () => roots.map((root) => root.activeElement?.textContent ?? '').join(''),
    /** A person's click, at the place where the button is. */
    click: async (label: string) => {
      const { left, top, width, height } = button(label).getBoundingClientRect();
      const position = { x: left + width / 2, y: top + height / 2 };
      // Clicks by place, so whatever lies on top there gets it. The place counts from the corner
      // of the root element, which is the viewport's corner only while the page is not scrolled.
      await userEvent.click(document.documentElement, { position, force: true });
    },
    restore: () => {
      Element.prototype.attachShadow = attach;
    },
  };
}
