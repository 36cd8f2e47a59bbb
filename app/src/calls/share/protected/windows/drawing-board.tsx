import { useLayoutEffect, useRef } from 'preact/hooks';
import { clamp } from '../../../../../../lib/clamp.ts';
import type { CallMarks } from '../../marks/call-marks.ts';
import type { MarkPen } from '../../marks/mark-pen.ts';
import { paintMarks } from '../../marks/paint-marks.ts';

type DrawingBoardProps = {
  readonly marks: Pick<CallMarks, 'on' | 'onChange'>;
  readonly pen: MarkPen;
  readonly shareId: string;
  readonly name: string;
  readonly isDrawing: boolean;
  /** It lies over the real screen, and the desktop cuts out what is painted. */
  readonly isCutOut?: boolean;
};

/** Lies over what the person shares: shows what everybody draws there, and takes what they draw themselves. */
export function DrawingBoard({ marks, pen, shareId, name, isDrawing, isCutOut }: DrawingBoardProps) {
  const place = useRef<HTMLCanvasElement>(null);
  useLayoutEffect(() => {
    const canvas = place.current as HTMLCanvasElement;
    const paint = () =>
      paintMarks(canvas, marks.on(shareId), { width: canvas.clientWidth, height: canvas.clientHeight }, isCutOut);
    paint();
    return marks.onChange(paint);
  }, [marks, shareId, isCutOut]);
  useLayoutEffect(() => {
    if (!isDrawing) pen.end();
  }, [pen, isDrawing]);

  const partOf = ({ offsetX, offsetY, currentTarget }: PointerEvent) => {
    const { clientWidth, clientHeight } = currentTarget as HTMLElement;
    return { x: clamp(offsetX / clientWidth, 0, 1), y: clamp(offsetY / clientHeight, 0, 1) };
  };
  return (
    <canvas
      class="drawing-board"
      role="img"
      aria-label={name}
      data-drawing={isDrawing}
      ref={place}
      onPointerDown={(event) => {
        if (!isDrawing || event.button !== 0) return;
        event.stopPropagation();
        event.currentTarget.setPointerCapture(event.pointerId);
        pen.begin(partOf(event));
      }}
      onPointerMove={(event) => event.currentTarget.hasPointerCapture(event.pointerId) && pen.move(partOf(event))}
      onLostPointerCapture={pen.end}
    />
  );
}
