import type { Size } from '../../../camera/canvas-probe.ts';
import { type Crop, FULL_FRAME } from '../../../camera/worker/auto-framer.ts';
import { covered, type Picture } from '../picture/cover-paint.ts';
import { inPixels, sentSize } from '../picture/crop.ts';
import { cover, planRects } from '../picture/plan.ts';

/** What the person has said of a window or tab before others see it, and what has become of it since. */
export type Preparation = {
  /** What is shared of it. */
  readonly crop: Crop;
  /** What nobody sees of that. */
  readonly masks: readonly Crop[];
  readonly isHidden: boolean;
  /** It is another window, or has another size: what was hidden may be somewhere else. */
  readonly isChanged: boolean;
  readonly isStarted: boolean;
};

export const NOTHING_HIDDEN: Preparation = {
  crop: FULL_FRAME,
  masks: [],
  isHidden: false,
  isChanged: false,
  isStarted: false,
};

/** Around each mask, in pixels: where a picture changes its size, neighbours mix. */
const EDGE = 1;

export function picturePrepared({ crop, masks, isHidden, isChanged }: Preparation, frame: Size | null): Picture {
  if (!frame || isHidden || isChanged) return covered(cover('hidden'));
  const part = inPixels(crop, frame);
  const size = sentSize(part);
  const rects = masks.map((mask) => {
    const { x, y, width, height } = inPixels(mask, frame);
    return { x: x - EDGE, y: y - EDGE, width: width + 2 * EDGE, height: height + 2 * EDGE };
  });
  return { plan: planRects(rects, part, size), size, part: crop };
}

export function preparationSays({ isHidden, isChanged, isStarted }: Preparation): string {
  if (isChanged) return 'The source changed. The share is covered; check the regions and confirm.';
  if (isHidden) return 'Hidden: friends receive a cover and no shared sound.';
  return isStarted
    ? 'Sharing the protected preview. Edits hide the share until you show it again.'
    : 'Check the protected preview, then start sharing.';
}
