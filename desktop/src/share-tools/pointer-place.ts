import { isFiniteNumber } from '../../../lib/check.ts';
import type { Point, Shell } from '../shell/shell.ts';

/**
 * Where the person took hold of a window or let it go, as its page saw that. On a busy computer the real pointer is elsewhere by the
 * time that the program hears of it, and the window would lie where the person has not put it. Without such a place the real one
 * counts.
 */
export async function pointerPlace(value: unknown, shell: Pick<Shell, 'cursor'>): Promise<Point> {
  const { x, y } = Object(value) as Readonly<Record<string, unknown>>;
  return isFiniteNumber(x) && isFiniteNumber(y) ? { x, y } : shell.cursor();
}
