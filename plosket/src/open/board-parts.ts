import type { BoardOnScreen, BoardPart } from '../boards/board-on-screen.ts';
import { plainPart } from '../plain/plain-part.tsx';

/** All that a board has on screen beside its lists, in the order in which it shows. A new subject adds a line. */
export const BOARD_PARTS: readonly ((board: BoardOnScreen) => BoardPart)[] = [plainPart];
