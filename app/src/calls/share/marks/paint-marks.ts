import { clamp } from '../../../../../lib/clamp.ts';
import { colourAuthors } from './mark-colours.ts';
import type { MarkAuthor, ShownMark } from './mark-store.ts';

/** In CSS pixels. */
export type MarkSize = { readonly width: number; readonly height: number };
type LegendEntry = Pick<MarkAuthor, 'label'> & { readonly color: string; readonly alpha: number };

const SHADOW = 'rgb(0 0 0 / 75%)';
/** Where a window is cut out along what is painted, nothing can be half there. */
const OUTLINE = '#101716';
const OUTLINE_WIDTH = 1.5;
const EDGE = 8;
const SQUARE = 8;
const CHIP_GAP = 6;
const ROW_GAP = 4;

/** Draws the marks as large as the picture, and who has made them below. What was on the canvas goes. */
export function paintMarks(
  canvas: HTMLCanvasElement,
  shown: readonly ShownMark[],
  { width, height }: MarkSize,
  isCutOut = false,
): void {
  const marks = isCutOut ? shown.map((mark) => ({ ...mark, alpha: 1 })) : shown;
  const colours = colourAuthors(marks.map(({ author }) => author.key));
  const colourOf = ({ key }: MarkAuthor) => colours.get(key) as string;
  const legend = new Map<string, LegendEntry>();
  for (const { author, alpha } of marks) {
    const seen = legend.get(author.key)?.alpha ?? 0;
    legend.set(author.key, { label: author.label, color: colourOf(author), alpha: Math.max(seen, alpha) });
  }
  const scale = canvas.ownerDocument.defaultView?.devicePixelRatio ?? 1;
  Object.assign(canvas, { width: width * scale, height: height * scale });
  canvas.dataset.strokes = `${marks.length}`;
  canvas.dataset.authors = JSON.stringify(
    marks.map(({ strokeId, author }) => ({ strokeId, label: author.label, color: colourOf(author) })),
  );
  canvas.dataset.legend = JSON.stringify([...legend.values()]);
  const pen = canvas.getContext('2d');
  if (!pen) return;

  pen.scale(scale, scale);
  pen.lineCap = 'round';
  pen.lineJoin = 'round';
  const lineWidth = Math.max(isCutOut ? 5 : 3, width / 260);
  if (!isCutOut) Object.assign(pen, { shadowColor: SHADOW, shadowBlur: lineWidth });
  const stroke = (points: ShownMark['points'], strokeStyle: string, lineWidth: number) => {
    Object.assign(pen, { strokeStyle, lineWidth });
    pen.beginPath();
    for (const { x, y } of points) pen.lineTo(x * width, y * height);
    pen.stroke();
  };
  // first of all, since one line comes in several pieces
  if (isCutOut) for (const { points } of marks) stroke(points, OUTLINE, lineWidth + 2 * OUTLINE_WIDTH);
  for (const { points, author, alpha } of marks) {
    pen.globalAlpha = alpha;
    stroke(points, colourOf(author), lineWidth);
  }
  pen.shadowBlur = 0;
  paintLegend(pen, [...legend.values()], { width, height }, isCutOut ? OUTLINE : SHADOW);
}

/** In rows from below. */
function paintLegend(
  pen: CanvasRenderingContext2D,
  entries: readonly LegendEntry[],
  { width, height }: MarkSize,
  ground: string,
): void {
  const fontSize = clamp(Math.round(width / 70), 11, 16);
  const chip = fontSize + 14;
  const longest = clamp(width - 40, 20, 260);
  pen.font = `${fontSize}px sans-serif`;
  pen.textBaseline = 'middle';
  let x = EDGE;
  let y = height - EDGE - chip;
  for (const { label, color, alpha } of entries) {
    const text = shorten(label || 'Guest', (each) => pen.measureText(each).width <= longest);
    const chipWidth = pen.measureText(text).width + 32;
    if (x > EDGE && x + chipWidth > width - EDGE) {
      x = EDGE;
      y -= chip + ROW_GAP;
    }
    pen.globalAlpha = alpha;
    pen.fillStyle = ground;
    pen.fillRect(x, y, chipWidth, chip);
    pen.fillStyle = color;
    pen.fillRect(x + EDGE, y + (chip - SQUARE) / 2, SQUARE, SQUARE);
    pen.fillStyle = 'white';
    pen.fillText(text, x + 24, y + chip / 2);
    x += chipWidth + CHIP_GAP;
  }
}

function shorten(text: string, fits: (text: string) => boolean): string {
  const letters = [...text];
  while (letters.length > 1 && !fits(text)) {
    letters.pop();
    text = `${letters.join('')}…`;
  }
  return text;
}
