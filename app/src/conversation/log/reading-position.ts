import { isEndInSight, topIn } from './in-sight.ts';

/** The place where the person reads in a log whose lines come and go above and below. */
export interface ReadingPosition {
  /** Whether the newest lines are in sight. */
  readonly isAtLatest: boolean;
  /** Whether the log goes along with the newest lines, as far as it may. */
  readonly isFollowing: boolean;
  /** The first message or note in sight and how far its words stand from the top, unless the log follows. */
  readonly place: { readonly line: Element; readonly top: number } | null;
  /** Changes the log without moving what is being read. */
  keep(change: () => void): void;
  /** Changes what is being read itself. Its beginning stays where it is, also at the end of the log. */
  unfold(change: () => void): void;
  follow(): void;
  /** Takes the person to a line, as far from the top. */
  goTo(line: Element, top: number): void;
  close(): void;
}

export type ReadingPositionNeeds = {
  readonly viewport: HTMLElement;
  readonly log: HTMLElement;
  /** What must not leave the sight while the log follows the newest lines. */
  held(): Element | undefined;
  onMove(): void;
};

type Place = { readonly element: Element; readonly top: number };

export function createReadingPosition({ viewport, log, held, onMove }: ReadingPositionNeeds): ReadingPosition {
  let isFollowing = true;
  let place: Place | undefined;
  /** Null until it is asked for: reading it makes the engine lay out the whole page. */
  let knownTop: number | null = null;
  let knownHeight = 0;

  const topOf = (element: Element) => topIn(viewport, element);

  /** An element that is not shown has no place, and forgets where it was scrolled to. */
  const isShown = () => viewport.clientHeight > 0;

  /** Only scrolling moves the place. When the window or the log has changed its size, what was known still holds. */
  function remember(): void {
    if (!isShown()) return;
    if (knownTop === null) note();
    if (viewport.scrollTop === knownTop) return;
    // a line that is exchanged leaves the log shorter for a moment, and the engine moves its end up. `restore` follows soon
    if (isFollowing && viewport.scrollHeight !== knownHeight) return;
    note();
    settle();
  }

  function note(): void {
    knownTop = viewport.scrollTop;
    knownHeight = viewport.scrollHeight;
  }

  function settle(): void {
    isFollowing = isEndInSight(viewport);
    place = isFollowing ? undefined : placeOf(firstInSight());
  }

  function firstInSight(): Element | undefined {
    const lines = log.children;
    let [from, to] = [0, lines.length - 1];
    while (from < to) {
      const middle = (from + to) >> 1;
      const element = lines[middle];
      if (element && topOf(element) + element.clientHeight <= 0) from = middle + 1;
      else to = middle;
    }
    // the line of a day moves away when older messages of that day come in
    while (lines[from] && !lines[from]?.hasAttribute('data-at')) from++;
    return lines[from];
  }

  function placeOf(line: Element | undefined): Place | undefined {
    const element = line && wordsOf(line);
    return element && { element, top: topOf(element) };
  }

  function restore(): void {
    if (!isShown()) return;
    if (isFollowing) {
      viewport.scrollTop = viewport.scrollHeight;
      const first = held();
      if (first) viewport.scrollTop += Math.min(0, topOf(first));
    } else if (place?.element.isConnected) viewport.scrollTop += topOf(place.element) - place.top;
    note();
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
      return isFollowing && isEndInSight(viewport);
    },
    get isFollowing() {
      remember();
      return isFollowing;
    },
    get place() {
      remember();
      const line = place?.element.closest('[data-at]');
      return place && line && !isFollowing ? { line, top: place.top } : null;
    },
    keep(change) {
      // the event that tells of scrolling comes later than the scrolling
      remember();
      change();
      restore();
    },
    unfold(change) {
      isFollowing = false;
      place = placeOf(firstInSight());
      change();
      restore();
      settle();
    },
    follow() {
      isFollowing = true;
      restore();
    },
    goTo(line, top) {
      isFollowing = false;
      place = { element: wordsOf(line), top };
      restore();
      if (isShown()) settle();
    },
    close() {
      viewport.removeEventListener('scroll', onScroll);
      sizes.disconnect();
    },
  };
}

/** A message may lose the name and the space above its words when its group grows upwards. */
const wordsOf = (line: Element): Element => line.querySelector('.bubble') ?? line;
