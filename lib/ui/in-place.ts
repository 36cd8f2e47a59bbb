export type InPlace = {
  readonly title: string;
  readonly words?: string;
  /** Where it goes on. */
  readonly link?: string;
  /** Without it and a link there is nothing to do but to wait. */
  readonly again?: () => void;
};

/**
 * Takes the place of everything in the window. Made without any of the page's own parts: one of them has failed, or none is built
 * yet. Gives the element that has it all.
 */
export function showInPlace({ document }: Window, { title, words, link, again }: InPlace): HTMLElement {
  const { body } = document;
  const heading = document.createElement('h1');
  heading.textContent = title;
  const shown = document.createElement('main');
  shown.className = 'in-place';
  shown.append(heading);
  if (words) {
    const text = document.createElement('p');
    text.textContent = words;
    shown.append(text);
  }
  body.replaceChildren(shown);
  if (link) {
    const way = document.createElement('a');
    way.className = 'button primary';
    way.href = link;
    way.textContent = 'Open it over https';
    shown.append(way);
  }
  if (!again) return shown;
  const button = document.createElement('button');
  button.type = 'button';
  button.className = 'primary';
  button.textContent = 'Try again';
  button.addEventListener('click', again);
  shown.append(button);
  button.focus();
  return shown;
}

/**
 * Browsers give a page that came over http no cryptography. Tells whether this is one, and leads to the same address over
 * https then.
 */
export function leadsToHttps(window: Window): boolean {
  if (window.isSecureContext) return false;
  const link = window.location.href.replace(/^http:/, 'https:');
  showInPlace(window, { title: 'This page works over https only', link });
  return true;
}
