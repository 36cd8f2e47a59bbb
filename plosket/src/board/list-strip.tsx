import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { startOf } from '../words/start-of.ts';
import { inColumn } from './list-actions.ts';
import type { PartProps } from './page.ts';

type ListStripProps = PartProps & {
  /** The element in which the columns scroll. */
  readonly area: { readonly current: HTMLElement | null };
};

/** The names of all columns, to go to one of them. Where all are in sight, it would only repeat their headings. */
export function ListStrip({ page, shown, area }: ListStripProps) {
  const [current, setCurrent] = useState<string | null>(null);
  /** The column that the person went to, until it is out of sight. */
  const pressed = useRef<string | null>(null);
  const { lists } = shown;

  useLayoutEffect(() => {
    const columns = area.current;
    if (!columns) return;
    let frame = 0;
    const look = () => {
      frame = 0;
      if (columns.scrollWidth <= columns.clientWidth) {
        setCurrent(null);
        return;
      }
      // the last columns can't come to the middle
      if (pressed.current && !isInSight(columns, pressed.current)) pressed.current = null;
      setCurrent(pressed.current ?? nearestColumn(columns));
    };
    const lookSoon = () => {
      frame ||= requestAnimationFrame(look);
    };
    const sizes = new ResizeObserver(lookSoon);
    sizes.observe(columns);
    columns.addEventListener('scroll', lookSoon);
    look();
    return () => {
      cancelAnimationFrame(frame);
      sizes.disconnect();
      columns.removeEventListener('scroll', lookSoon);
    };
  }, [area, lists.length]);

  if (current === null) return null;
  return (
    <nav class="column-strip" aria-label="Columns">
      {lists.map(({ id, name }) => (
        <button
          key={id}
          class="strip-item"
          type="button"
          data-strip-column={id}
          aria-current={id === current || undefined}
          onClick={() => {
            page.root.querySelector(inColumn(id, ''))?.scrollIntoView(SIDEWAYS);
            pressed.current = id;
            setCurrent(id);
          }}
        >
          <span dir="auto">{startOf(name)}</span>
        </button>
      ))}
    </nav>
  );
}

const SIDEWAYS: ScrollIntoViewOptions = { block: 'nearest', inline: 'start' };

/** Whether most of the column is there to be seen, or as much of it as fits. */
function isInSight(area: HTMLElement, id: string): boolean {
  const column = area.querySelector(inColumn(id, ''))?.getBoundingClientRect();
  if (!column) return false;
  const { left, right, width } = area.getBoundingClientRect();
  const seen = Math.min(column.right, right) - Math.max(column.left, left);
  return seen > Math.min(column.width, width) / 2;
}

function nearestColumn(area: HTMLElement): string | null {
  const middleOf = (element: Element) => {
    const { left, width } = element.getBoundingClientRect();
    return left + width / 2;
  };
  const middle = middleOf(area);
  let nearest: HTMLElement | null = null;
  for (const column of area.querySelectorAll<HTMLElement>('.column')) {
    if (!nearest || Math.abs(middleOf(column) - middle) < Math.abs(middleOf(nearest) - middle)) nearest = column;
  }
  return nearest?.dataset.columnId ?? null;
}
