import markup from '../web/index.html?raw';

/** The page as it stands before any script has changed it, ready to be pressed. */
export function showPageMarkup({ body }: Document): void {
  body.replaceChildren(...new DOMParser().parseFromString(markup, 'text/html').body.children);
  for (const shell of body.querySelectorAll<HTMLElement>('[inert]')) shell.inert = false;
}
