import { createLife, type Life } from '../../../lib/flow/life.ts';

/** A window that the page writes itself. Its life ends with it, and the other way round. */
export type OwnWindow = Life & { readonly window: Window; readonly body: HTMLElement };

export type OwnWindowOptions = {
  readonly title: string;
  readonly features: string;
  /** The address by which the desktop knows what the window is for. */
  readonly address?: `about:blank#${string}`;
};

/** Null when the engine refuses it. */
export function openOwnWindow(page: Window, { title, features, address }: OwnWindowOptions): OwnWindow | null {
  const opened = page.open(address ?? '', '', features);
  return opened && writeWindow(page, opened, title);
}

/** Gives an empty window the looks of the page. */
export function writeWindow(page: Window, opened: Window, title: string): OwnWindow {
  const { document } = opened;
  const { documentElement: root, styleSheets } = page.document;
  document.title = title;
  document.documentElement.lang = root.lang;
  Object.assign(document.documentElement.dataset, root.dataset);
  for (const { ownerNode } of styleSheets) {
    if (!ownerNode) continue; // another one brings it along
    const copy = document.importNode(ownerNode as Element, true);
    if (ownerNode instanceof HTMLLinkElement) copy.setAttribute('href', ownerNode.href);
    document.head.append(copy);
  }
  const life = createLife();
  opened.addEventListener('pagehide', () => void life.close());
  page.addEventListener('pagehide', () => void life.close(), { signal: life.signal });
  life.onClose(() => opened.close());
  return { ...life, window: opened, body: document.body };
}
