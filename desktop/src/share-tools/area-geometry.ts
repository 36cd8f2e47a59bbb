import type { Rect } from '../shell/shell.ts';

/** The shared area lies within the frame, without its border, the bar above and the line below. */
const BORDER = 8;
const ABOVE = 52;
const BELOW = 40;

const within = ({ x, y, width, height }: Rect): Rect => ({
  x: x + BORDER,
  y: y + ABOVE,
  width: width - 2 * BORDER,
  height: height - ABOVE - BELOW,
});

/** The shared area, as parts of the display. Null when it does not lie wholly on the display. */
export function areaRect(frame: Rect, display: Rect): Rect | null {
  const { x, y, width, height } = within(frame);
  const [left, top] = [x - display.x, y - display.y];
  const isOn = left >= 0 && top >= 0 && left + width <= display.width && top + height <= display.height;
  if (!isOn || width <= 0 || height <= 0) return null;
  return {
    x: left / display.width,
    y: top / display.height,
    width: width / display.width,
    height: height / display.height,
  };
}

/** The parts of the frame that are a window. The person can use the programs that they see between them. */
export const areaShape = ({ width, height }: Pick<Rect, 'width' | 'height'>): readonly Rect[] => [
  { x: 0, y: 0, width, height: ABOVE },
  { x: 0, y: height - BELOW, width, height: BELOW },
  { x: 0, y: ABOVE, width: BORDER, height: height - ABOVE - BELOW },
  { x: width - BORDER, y: ABOVE, width: BORDER, height: height - ABOVE - BELOW },
];
