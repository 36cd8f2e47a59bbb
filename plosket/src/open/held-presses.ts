/** What acts on a page. Text fields take their words all the same. */
const ACTING = ['click', 'contextmenu', 'keydown', 'submit'] as const;

export type HeldPresses = {
  /** All that was pressed happens now. */
  release(): void;
  /** Nothing of it happens. */
  forget(): void;
};

/** Keeps back what the person presses on the page, until it can happen. */
export function holdPresses(document: Document): HeldPresses {
  const holding = new AbortController();
  const during = { capture: true, signal: holding.signal };
  const held: { readonly event: Event; readonly target: Node }[] = [];

  function hold(event: Event): void {
    event.stopImmediatePropagation();
    // the engine itself goes on with keys: it scrolls, moves the focus and writes into fields
    if (event.type !== 'keydown') event.preventDefault();
    held.push({ event, target: event.target as Node });
  }

  for (const type of ACTING) document.addEventListener(type, hold, during);
  // nothing is dragged before that
  document.addEventListener('pointerdown', (event) => event.stopImmediatePropagation(), during);

  return {
    release() {
      holding.abort();
      for (const { event, target } of held) if (target.isConnected) target.dispatchEvent(copyOf(event));
    },
    forget: () => holding.abort(),
  };
}

/** Copies an event. One whose default was prevented stays so. */
const copyOf = (event: Event): Event => new (event.constructor as typeof Event)(event.type, event);
