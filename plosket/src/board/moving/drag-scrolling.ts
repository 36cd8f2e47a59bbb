/*
 * Scrolls the board while a card is dragged, in steps that the carrying loop asks for once a
 * frame. On wide screens the area scrolls steadily near its sides, while on narrow portrait ones a
 * rest at the edge turns one page. A rest on a column's name shows that column, and the list under
 * the card scrolls near its top and bottom. The time of the previous frame is kept between steps,
 * so speed doesn't depend on the frame rate.
 */
import { columnsIn, type Point } from './card-places.ts';
import { createDwell, edgeSpeed } from './drop-target.ts';
import { isCalm } from './slide.ts';

const NARROW_SCREEN = '(max-width: 600px) and (orientation: portrait)';
const PAGE_EDGE_PX = 40;
const PAGE_AFTER_MS = 500;
const STRIP_AFTER_MS = 400;
/** After a frame that took long, nothing jumps. */
const LONGEST_STEP_MS = 32;

type DragFrame = {
  readonly at: Point;
  readonly below: Element | null;
  /** Into which the card would fall. */
  readonly column: HTMLElement | null;
  readonly now: number;
};

/** Brings the rest of the board into sight while the person drags a card there. */
export type DragScrolling = {
  /** Once in each frame. */
  step(frame: DragFrame): void;
  end(): void;
};

export function createDragScrolling(area: HTMLElement, onPage: () => void): DragScrolling {
  const { ownerDocument: document } = area;
  const restsAtEdge = createDwell(PAGE_AFTER_MS);
  const restsOnName = createDwell(STRIP_AFTER_MS);
  let before: number | null = null;

  const show = (column: Element | undefined) =>
    column?.scrollIntoView({ block: 'nearest', inline: 'start', behavior: isCalm(area) ? 'instant' : 'smooth' });

  function turnPage(step: number): void {
    const columns = columnsIn(area);
    const { left } = area.getBoundingClientRect();
    const distances = columns.map((column) => Math.abs(column.getBoundingClientRect().left - left));
    // The column nearest to the left edge counts as the current one. With lefts of -390, 0 and 390
    // in an area at 0, the second is current and a step of 1 gives the third. Past either end this
    // is undefined and nothing turns.
    const next = columns[distances.indexOf(Math.min(...distances)) + step];
    if (!next) return;
    show(next);
    onPage();
  }

  function scrollSideways(x: number, seconds: number, now: number): void {
    const { left, right } = area.getBoundingClientRect();
    if (!document.defaultView?.matchMedia(NARROW_SCREEN).matches) {
      area.scrollLeft += edgeSpeed(x, left, right) * seconds;
      return;
    }
    const isAtStart = x >= left && x <= left + PAGE_EDGE_PX;
    const isAtEnd = x <= right && x >= right - PAGE_EDGE_PX;
    const edge = isAtStart ? 'start' : isAtEnd ? 'end' : null;
    // The dwell is also told of null, because that is what starts its time again after the pointer
    // leaves the edge.
    if (restsAtEdge(edge, now)) turnPage(isAtStart ? -1 : 1);
  }

  const names = () => document.querySelectorAll<HTMLElement>('[data-strip-column]');

  function markName(columnId: string | undefined): void {
    for (const name of names()) name.classList.toggle('drag-target', name.dataset.stripColumn === columnId);
  }

  return {
    step({ at: { x, y }, below, column, now }) {
      // The first frame gives 0 seconds, so nothing scrolls yet. A gap of 100 ms counts as 32,
      // which at 900 pixels a second is at most 28.8 pixels.
      const seconds = Math.min(now - (before ?? now), LONGEST_STEP_MS) / 1000;
      before = now;
      scrollSideways(x, seconds, now);
      const name = below?.closest<HTMLElement>('[data-strip-column]')?.dataset.stripColumn;
      if (restsOnName(name ?? null, now)) show(columnsIn(area).find(({ dataset }) => dataset.columnId === name));
      const list = column?.querySelector('.card-list');
      if (list) {
        const { top, bottom } = list.getBoundingClientRect();
        list.scrollTop += edgeSpeed(y, top, bottom) * seconds;
      }
      markName(column?.dataset.columnId);
    },
    end: () => markName(undefined),
  };
}
