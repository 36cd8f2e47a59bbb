import type { Rect, RedactionState } from '../../../../../../lib/desktop-bridge.ts';

/** Keeps covered for a moment what a box has left: pictures on their way still show what was below it. */
export type RedactionHold = {
  /** Wants to hear of each change. Gives what nobody may see now. */
  next(boxes: RedactionState['boxes'], now: number): readonly Rect[];
};

const HOLD_MS = 400;

export function createRedactionHold(): RedactionHold {
  let before: ReadonlyMap<string, Rect> = new Map();
  let held: readonly { readonly rect: Rect; readonly until: number }[] = [];
  return {
    next(boxes, now) {
      const shown = new Map(boxes.filter(({ on }) => on).map(({ id, bounds }) => [id, bounds]));
      const left = [...before].flatMap(([id, old]) => {
        const next = shown.get(id);
        if (!next) return [old];
        return isSame(old, next) ? [] : [around(old, next)];
      });
      before = shown;
      held = [...held.filter(({ until }) => until > now), ...left.map((rect) => ({ rect, until: now + HOLD_MS }))];
      return [...shown.values(), ...held.map(({ rect }) => rect)];
    },
  };
}

const isSame = (one: Rect, other: Rect): boolean =>
  one.x === other.x && one.y === other.y && one.width === other.width && one.height === other.height;

/** The whole way from one to the other. */
function around(one: Rect, other: Rect): Rect {
  const [x, y] = [Math.min(one.x, other.x), Math.min(one.y, other.y)];
  const right = Math.max(one.x + one.width, other.x + other.width);
  const bottom = Math.max(one.y + one.height, other.y + other.height);
  return { x, y, width: right - x, height: bottom - y };
}
