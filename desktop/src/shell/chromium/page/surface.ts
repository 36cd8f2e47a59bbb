import style from './layer.css?inline';
import { listen } from './listen.ts';

export type SurfaceNeeds = {
  /** A key went down while the focus is in here. */
  key?(event: KeyboardEvent): void;
  /** The person pressed a button in here, or with null something beside the buttons. */
  press(button: HTMLElement | null): void;
  /** The page took everything off the screen. */
  removed(): void;
};

const INPUT = [
  'keydown',
  'keypress',
  'keyup',
  'pointerdown',
  'pointerup',
  'mousedown',
  'mouseup',
  'click',
  'auxclick',
  'dblclick',
  'contextmenu',
  'focusin',
] as const;

const hosts = new WeakSet<EventTarget>();

/** Whether the person is busy with a menu or a question: everything else has to wait. */
export const isOnSurface = ({ target }: Event): boolean => target !== null && hosts.has(target);

/**
 * What the program draws over a page, in a closed shadow root. The page can take it away, but neither read, restyle nor
 * press it: input for it is caught on the window, where the page's listeners come later, and goes no further.
 */
export class Surface {
  readonly root: ShadowRoot;
  readonly #host = document.createElement('div');
  readonly #observer: MutationObserver;
  #pressed: Element | null = null;

  constructor(private readonly needs: SurfaceNeeds) {
    hosts.add(this.#host);
    this.root = this.#host.attachShadow({ mode: 'closed' });
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(style);
    this.root.adoptedStyleSheets = [sheet];
    this.#observer = new MutationObserver(() => {
      // moved elsewhere, it is off the screen as well
      if (!this.root.querySelector(':modal, :popover-open')) needs.removed();
    });
    for (const type of INPUT) listen(type, (event) => this.#take(event));
  }

  /** Everything beside a modal dialog is inert, so a menu has to go inside the page's own. */
  open(shown: HTMLElement): void {
    this.root.append(shown);
    if (shown instanceof HTMLDialogElement) {
      // moved, it would take an earlier question off the screen
      if (!this.#host.isConnected) document.documentElement.append(this.#host);
      shown.showModal();
    } else {
      const around = document.activeElement?.closest('dialog:modal, :popover-open');
      const place = around ?? [...document.querySelectorAll('dialog:modal')].at(-1) ?? document.documentElement;
      place.append(this.#host);
      shown.showPopover();
    }
    this.#observer.observe(document, { childList: true, subtree: true });
  }

  close(shown: HTMLElement): void {
    shown.remove();
    if (this.root.childElementCount) return;
    this.#observer.disconnect();
    this.#host.remove();
  }

  #take(event: Event): void {
    if (event.target !== this.#host) return;
    event.stopImmediatePropagation();
    if (!event.isTrusted) return;
    if (event.type === 'keydown') this.needs.key?.(event as KeyboardEvent);
    // a press would move the focus and end the selection that a menu's item is for
    if (event.type === 'contextmenu' || event.type === 'mousedown') event.preventDefault();
    if (event.type === 'pointerdown') this.#pressed = this.#buttonAt(event as PointerEvent);
    if (event.type === 'click') this.#click(event as PointerEvent);
  }

  #click(event: PointerEvent): void {
    const button = this.#buttonAt(event);
    // without a pointer: a key, or a screen reader, on the button with the focus
    if (event.detail === 0) this.needs.press(this.root.activeElement as HTMLElement | null);
    else if (button === this.#pressed) this.needs.press(button);
  }

  #buttonAt({ clientX, clientY }: PointerEvent): HTMLElement | null {
    return this.root.elementFromPoint(clientX, clientY)?.closest('button') ?? null;
  }
}
