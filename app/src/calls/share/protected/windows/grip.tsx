import type { ComponentChildren } from 'preact';

export type Corner = 'nw' | 'ne' | 'sw' | 'se';

export const CORNERS: Readonly<Record<Corner, string>> = {
  nw: 'top left',
  ne: 'top right',
  sw: 'bottom left',
  se: 'bottom right',
};

/** What the person does to a frame: they move it, or change its size by a corner. */
export type Moves = {
  grab(corner: Corner | null, event: PointerEvent): void;
  drag(event: PointerEvent): void;
  release(event: PointerEvent): void;
  /** A step by an arrow key. */
  nudge(corner: Corner | null, dx: number, dy: number): void;
};

const STEP_PX = 10;
const ARROWS: Readonly<Record<string, readonly [dx: number, dy: number]>> = {
  ArrowLeft: [-STEP_PX, 0],
  ArrowRight: [STEP_PX, 0],
  ArrowUp: [0, -STEP_PX],
  ArrowDown: [0, STEP_PX],
};

/** Listeners for the part of a frame that a pointer drags. Its buttons are only pressed. */
export const byPointer = (moves: Moves, corner: Corner | null) => ({
  onPointerDown(event: PointerEvent): void {
    if (event.button !== 0 || (event.target as Element).closest('button:not(.grip)')) return;
    event.stopPropagation();
    (event.currentTarget as Element).setPointerCapture(event.pointerId);
    moves.grab(corner, event);
  },
  onPointerMove(event: PointerEvent): void {
    if ((event.currentTarget as Element).hasPointerCapture(event.pointerId)) moves.drag(event);
  },
  /** Ends the move, also when the system takes the pointer away. */
  onLostPointerCapture(event: PointerEvent): void {
    event.stopPropagation();
    moves.release(event);
  },
});

type GripProps = {
  readonly class: string;
  readonly moves: Moves;
  /** Null for what only moves. */
  readonly corner: Corner | null;
  readonly name: string;
  readonly title: string;
  readonly children?: ComponentChildren;
};

export function Grip({ moves, corner, name, title, children, ...rest }: GripProps) {
  function followArrows(event: KeyboardEvent): void {
    const arrow = ARROWS[event.key];
    if (!arrow) return;
    event.preventDefault();
    event.stopPropagation();
    moves.nudge(corner, ...arrow);
  }
  return (
    <button
      class={`grip ${rest.class}`}
      type="button"
      data-corner={corner}
      aria-label={name}
      title={title}
      onKeyDown={followArrows}
      {...byPointer(moves, corner)}
    >
      {children}
    </button>
  );
}
