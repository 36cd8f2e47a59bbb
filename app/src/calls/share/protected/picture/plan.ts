import { isFiniteNumber } from '../../../../../../lib/check.ts';
import type { CaptureSource, Rect, RedactionState } from '../../../../../../lib/desktop-bridge.ts';
import type { Size } from '../../../camera/canvas-probe.ts';

/** What becomes of one picture before it is sent. Whatever is in doubt is covered whole. */
export type Plan =
  | { readonly mode: 'pass' }
  | { readonly mode: 'cover'; readonly reason: CoverReason }
  /** The covered rectangles, in pixels of the picture. */
  | { readonly mode: 'boxes'; readonly rects: readonly Rect[] };

export type CoverReason = 'hidden' | 'settling' | 'moving' | 'crossing' | 'window' | 'unknown' | 'geometry';

/** All that one picture is planned by. Where something is on the screen is told in the units of the desktop. */
export type Scene = Pick<RedactionState, 'displays' | 'source'> & {
  /** The picture, as it was captured. */
  readonly frame: Size;
  /** The rectangles that others may not see. */
  readonly rects: readonly Rect[];
  /** `monitor`, `window` or `browser`, where the capture says it. */
  readonly surface: string | undefined;
  /** The displays are changing. Windows move by themselves then, and pictures may be older than what is known of them. */
  readonly isSettling: boolean;
};

export const PASS: Plan = { mode: 'pass' };
export const cover = (reason: CoverReason): Plan => ({ mode: 'cover', reason });

/** Around each box, in the units of the desktop. */
const MARGIN = 3;
/** Between width and height. A picture of another shape is not that display from edge to edge. */
const SCALE_TOLERANCE = 0.02;
/** A tab is none of them. */
export const SURFACES: Readonly<Record<string, CaptureSource['kind']>> = { monitor: 'screen', window: 'window' };

export function planRedaction({ displays, source, frame, rects, surface, isSettling }: Scene): Plan {
  if (rects.length === 0) return PASS;
  if (isSettling) return cover('settling');
  if (rects.some((rect) => crossesScales(rect, displays))) return cover('crossing');
  const shared = sourceFor(source, surface);
  if (!shared) return cover('unknown');
  if (shared.kind === 'window') return cover('window');
  const display = displays.find(({ id }) => id === shared.displayId)?.bounds;
  if (!display) return cover('geometry');
  const widened = rects.map(({ x, y, width, height }) => ({
    x: x - MARGIN,
    y: y - MARGIN,
    width: width + 2 * MARGIN,
    height: height + 2 * MARGIN,
  }));
  const [across, down] = [frame.width / display.width, frame.height / display.height];
  const isWhole = Math.abs(across - down) / Math.max(across, down) <= SCALE_TOLERANCE;
  return isWhole ? planRects(widened, display, frame) : cover('geometry');
}

/** Fits a plan to a picture of `size` that shows only a part of the captured one. */
export const scaleRedaction = (plan: Plan, part: Rect, size: Size): Plan =>
  plan.mode === 'boxes' ? planRects(plan.rects, part, size) : plan;

/**
 * The plan for a picture that shows `shown`, from edge to edge. What it shows of the rectangles is black, and never less than
 * that.
 */
export function planRects(hidden: readonly Rect[], shown: Rect, size: Size): Plan {
  if (!hidden.every(isUsable) || !isUsable(shown) || !hasArea(shown) || !hasArea(size)) return cover('geometry');
  const [across, down] = [size.width / shown.width, size.height / shown.height];
  const rects = hidden.flatMap((rect) => {
    const left = Math.max(0, Math.floor((rect.x - shown.x) * across));
    const top = Math.max(0, Math.floor((rect.y - shown.y) * down));
    const width = Math.min(size.width, Math.ceil((rect.x + rect.width - shown.x) * across)) - left;
    const height = Math.min(size.height, Math.ceil((rect.y + rect.height - shown.y) * down)) - top;
    return width > 0 && height > 0 ? [{ x: left, y: top, width, height }] : [];
  });
  return rects.length > 0 ? { mode: 'boxes', rects } : PASS;
}

/** What the desktop says that is shared, unless the capture itself says otherwise. */
export const sourceFor = (source: CaptureSource | null, surface: string | undefined): CaptureSource | null =>
  surface === undefined || source?.kind === SURFACES[surface] ? source : null;

/** Why a share may not even begin. */
export function windowShareRefusal(
  { boxes, source }: Pick<RedactionState, 'boxes' | 'source'>,
  surface: string | undefined,
): string | null {
  const isWindow = surface === 'window' || sourceFor(source, surface)?.kind === 'window';
  return isWindow && boxes.some(({ on }) => on)
    ? 'Redaction boxes cannot follow a single app yet. Share your screen or an area instead, or turn the boxes off.'
    : null;
}

const isUsable = ({ x, y, width, height }: Rect): boolean => [x, y, width, height].every(isFiniteNumber);
const hasArea = ({ width, height }: Size): boolean => width > 0 && height > 0;

/** The system places such a box by one of the two scales: on the other display it would be beside what it hides. */
function crossesScales(rect: Rect, displays: Scene['displays']): boolean {
  const scales = displays.filter(({ bounds }) => overlap(rect, bounds)).map(({ scaleFactor }) => scaleFactor);
  return scales.length > 1 && !scales.every((scale) => Number.isFinite(scale) && scale === scales[0]);
}

const overlap = (one: Rect, other: Rect): boolean =>
  one.x < other.x + other.width &&
  other.x < one.x + one.width &&
  one.y < other.y + other.height &&
  other.y < one.y + one.height;
