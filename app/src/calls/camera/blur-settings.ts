import { clamp } from '../../../../lib/clamp.ts';

/** How the camera picture behind a person is blurred. */

export const DEFAULT_BLUR_STRENGTH = 0.6;

/** Shares of the frame's width, at strength 0 and 1. */
const SMALLEST_SHARE = 0.008;
const LARGEST_SHARE = 0.035;
const SMALLEST_RADIUS_PX = 2;

/** So many radii beyond each edge the frame is drawn: else its edges would fade into nothing. */
export const BLUR_OVERSCAN = 2;
/** The person's outline is taken in by this much, which takes the fringe of background with it. */
export const MASK_EROSION_PX = 1.5;
/** In place of a picture that cannot be blurred. It must never show the room behind the person. */
export const BLUR_FALLBACK_FILL = '#101820';
/** The last one repeats. */
export const SEGMENTER_RETRY_DELAYS_MS = [2000, 5000, 15_000, 30_000] as const;

/** The strength comes from storage and from sliders. */
export const clampBlurStrength = (value: unknown): number =>
  typeof value !== 'number' || Number.isNaN(value) ? DEFAULT_BLUR_STRENGTH : clamp(value, 0, 1);

/** In whole pixels. */
export function blurRadius(strength: unknown, frameWidth: number): number {
  const share = SMALLEST_SHARE + clampBlurStrength(strength) * (LARGEST_SHARE - SMALLEST_SHARE);
  return Math.max(SMALLEST_RADIUS_PX, Math.round(share * Math.max(1, frameWidth)));
}
