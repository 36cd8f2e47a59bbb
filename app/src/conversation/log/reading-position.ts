/** Where somebody reads in a log whose lines come and go above and below. */
export interface ReadingPosition {
  /** Whether the newest lines are in sight. The log then follows them. */
  readonly isAtLatest: boolean;
  /** The first line in sight, unless the log follows the newest. */
  readonly line: Element | undefined;
  /** Changes the log without moving what is being read. */
  keep(change: () => void): void;
  /** Changes what is being read itself. Its beginning stays where it is, also at the end of the log. */
  unfold(change: () => void): void;
  toLatest(): void;
  close(): void;
}

type Line = { readonly element: Element; readonly top: number };

const NEAR_THE_END_PX = 48;

export function createReadingPosition(viewport: HTMLElement, log: HTMLElement, onMove: () => void): ReadingPosition {
  let isAtLatest = true;
  let line: Line | undefined;
  let knownTop = viewport.scrollTop;

  const topOf = (element: Element) => element.getBoundingClientRect().top - viewport.getBoundingClientRect().top;

  /** An element that is not shown has no place, and forgets where it was scrolled to. */
  const isShown = () => viewport.clientHeight > 0;

  /** Only scrolling moves the place. When the window or the log has changed its size, what was known still holds. */
  function remember(): void {
    if (!isShown() || viewport.scrollTop === knownTop) return;
    knownTop = viewport.scrollTop;
    settle();
  }

  function settle(): void {
    isAtLatest = viewport.scrollHeight - viewport.clientHeight - knownTop <= NEAR_THE_END_PX;
    line = isAtLatest ? undefined : firstInSight();
  }

  function firstInSight(): Line | undefined {
    const lines = log.children;
    let [from, to] = [0, lines.length - 1];
    while (from < to) {
      const middle = (from + to) >> 1;
      const element = lines[middle];
      if (element && topOf(element) + element.clientHeight <= 0) from = middle + 1;
      else to = middle;
    }
    const element = lines[from];
    return element && { element, top: topOf(element) };
  }

  function restore(): void {
    if (!isShown()) return;
    if (isAtLatest) viewport.scrollTop = viewport.scrollHeight;
    else if (line?.element.isConnected) viewport.scrollTop += topOf(line.element) - line.top;
    knownTop = viewport.scrollTop;
  }

  function onScroll(): void {
    remember();
    onMove();
  }

  // the engine's own anchoring does nothing at the very top, which is where older lines come in
  viewport.style.overflowAnchor = 'none';
  viewport.addEventListener('scroll', onScroll, { passive: true });
  const sizes = new ResizeObserver(restore);
  sizes.observe(viewport);
  sizes.observe(log);

  return {
    get isAtLatest() {
      remember();
      return isAtLatest;
    },
    get line() {
      remember();
      return line?.element;
    },
    keep(change) {
      // the event that tells of scrolling comes later than the scrolling
      remember();
      change();
      restore();
    },
    unfold(change) {
      isAtLatest = false;
      line = firstInSight();
      change();
      restore();
      settle();
    },
    toLatest() {
      isAtLatest = true;
      restore();
    },
    close() {
      viewport.removeEventListener('scroll', onScroll);
      sizes.disconnect();
    },
  };
}
