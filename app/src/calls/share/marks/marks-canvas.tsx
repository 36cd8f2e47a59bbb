import { useLayoutEffect, useRef } from 'preact/hooks';
import { fitAspect } from '../../stage/layout.ts';
import type { ShareMarkStore } from './mark-store.ts';
import { paintMarks } from './paint-marks.ts';

type MarksCanvasProps = {
  readonly marks: Pick<ShareMarkStore, 'on' | 'onChange'>;
  readonly shareId: string;
  /** Of the picture below. */
  readonly aspect: number;
  /** As wide as it is seen, unless it is to be finer. */
  readonly width?: number;
};

/** Lies over a shared screen with all that is drawn on it. */
export function MarksCanvas({ marks, shareId, aspect, width }: MarksCanvasProps) {
  const place = useRef<HTMLCanvasElement>(null);
  useLayoutEffect(() => {
    const canvas = place.current as HTMLCanvasElement;
    function paint(): void {
      const shown = marks.on(shareId);
      canvas.hidden = shown.length === 0;
      const seen = { x: 0, y: 0, width: canvas.clientWidth, height: canvas.clientHeight };
      paintMarks(canvas, shown, width ? { width, height: width / aspect } : fitAspect(seen, aspect));
    }
    paint();
    return marks.onChange(paint);
  }, [marks, shareId, aspect, width]);
  // biome-ignore lint/a11y/noAriaHiddenOnFocusable: nothing leads the focus there
  return <canvas class="shareMarks" aria-hidden="true" ref={place} />;
}
