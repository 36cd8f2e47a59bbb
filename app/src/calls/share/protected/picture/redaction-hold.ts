import type { Rect, RedactionState } from '../../../../../../lib/desktop-bridge.ts';

/** Keeps covered what a box has left, for as long as frames may still show what was below it. */
export type RedactionHold = {
  /** Wants to hear of each change. */
  change(boxes: RedactionState['boxes'], now: number): void;
  /** What nobody may see of a frame that was captured then. Frames come in their order. */
  at(capturedAt: number): readonly Rect[];
};

type Held = { readonly rect: Rect; readonly until: number };

const HOLD_MS = 400;
/** While no frames come, somebody may move a box for hours. */
const MOST_HELD = 200;

export function createRedactionHold(): RedactionHold {
  let shown: ReadonlyMap<string, Rect> = new Map();
  let held: readonly Held[] = [];
  return {
    change(boxes, now) {
      const next = new Map(boxes.filter(({ on }) => on).map(({ id, bounds }) => [id, bounds]));
      const until = now + HOLD_MS;
      for (const [id, old] of shown) {
        const bounds = next.get(id);
        if (!bounds) held = [...held, { rect: old, until }];
        else if (!isSame(old, bounds)) held = [...held, { rect: around(old, bounds), until }];
      }
      while (held.length > MOST_HELD) held = joinOldest(held);
      shown = next;
    },
    at(capturedAt) {
      held = held.filter(({ until }) => until > capturedAt);
      return [...shown.values(), ...held.map(({ rect }) => rect)];
    },
  };
}

function joinOldest([first, second, ...others]: readonly Held[]): readonly Held[] {
  if (!first || !second) return others;
  return [{ rect: around(first.rect, second.rect), until: second.until }, ...others];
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
