import type { ComponentChildren } from 'preact';
import { clamp } from '../../../../../../lib/clamp.ts';
import type { Size } from '../../../camera/canvas-probe.ts';
import type { Crop } from '../../../camera/worker/auto-framer.ts';
import { type Corner, Grip, type Moves } from './grip.tsx';

type RegionProps = {
  readonly class: string;
  /** Of the picture that it lies on. */
  readonly area: Crop;
  readonly name: string;
  readonly corners: readonly { readonly corner: Corner; readonly name: string; readonly sign: string }[];
  readonly moves: Moves;
  selected?(): void;
  readonly children?: ComponentChildren;
};

/** A part of a picture that the person moves and resizes. */
export const Region = ({ area, name, corners, moves, selected, children, ...rest }: RegionProps) => (
  <div
    class={`region ${rest.class}`}
    style={Object.fromEntries(
      Object.entries({ left: area.x, top: area.y, width: area.width, height: area.height }).map(([side, part]) => [
        side,
        `${part * 100}%`,
      ]),
    )}
    onFocusIn={selected}
  >
    <Grip class="region-body" corner={null} name={name} title={name} moves={moves} />
    {children}
    {corners.map(({ corner, name, sign }) => (
      <Grip key={corner} class="frame-corner" corner={corner} name={name} title={name} moves={moves}>
        {sign}
      </Grip>
    ))}
  </div>
);

export type RegionNeeds = {
  /** The picture below, as large as it is seen. */
  picture(): Size;
  area(): Crop;
  change(area: Crop): void;
  /** As shares of the picture. */
  least(): Size;
  /** Of an arrow key, where that is not a distance on the screen. */
  readonly step?: number;
};

export function regionMoves({ picture, area, change, least, step }: RegionNeeds): Moves {
  let held = { corner: null as Corner | null, area: area(), x: 0, y: 0 };
  function move(from: Crop, corner: Corner | null, dx: number, dy: number): void {
    change(corner ? resizeArea(from, corner, dx, dy, least()) : moveArea(from, dx, dy));
  }
  return {
    grab(corner, { screenX: x, screenY: y }) {
      held = { corner, area: area(), x, y };
    },
    drag({ screenX, screenY }) {
      const { width, height } = picture();
      move(held.area, held.corner, (screenX - held.x) / width, (screenY - held.y) / height);
    },
    release() {},
    nudge(corner, dx, dy) {
      const { width, height } = picture();
      const [across, down] = step ? [step * Math.sign(dx), step * Math.sign(dy)] : [dx / width, dy / height];
      move(area(), corner, across, down);
    },
  };
}

/** It never leaves the picture. */
export const moveArea = ({ x, y, width, height }: Crop, dx: number, dy: number): Crop => ({
  x: clamp(x + dx, 0, 1 - width),
  y: clamp(y + dy, 0, 1 - height),
  width,
  height,
});

/** The other corner stays where it is. */
export function resizeArea(area: Crop, corner: Corner, dx: number, dy: number, least: Size): Crop {
  const side = (start: number, size: number, delta: number, isStart: boolean, smallest: number) => {
    const end = start + size;
    const from = isStart ? clamp(start + delta, 0, end - smallest) : start;
    // a picture that has shrunk may have no room for the smallest area there
    const to = isStart ? end : clamp(end + delta, Math.min(1, start + smallest), 1);
    return [from, to - from] as const;
  };
  const [x, width] = side(area.x, area.width, dx, corner.endsWith('w'), least.width);
  const [y, height] = side(area.y, area.height, dy, corner.startsWith('n'), least.height);
  return { x, y, width, height };
}
