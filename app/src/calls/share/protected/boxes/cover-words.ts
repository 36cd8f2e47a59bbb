/*
 * Gives the person sharing a sentence for each reason their whole picture can be covered, keyed by
 * the reason a plan names, so a reason added to CoverReason without words here fails type
 * checking.
 */
import type { CoverReason } from '../picture/plan.ts';

/** What the person reads while others see nothing of their screen. */
export const COVER_WORDS: Readonly<Record<CoverReason, string>> = {
  hidden: 'Your share is hidden. People see a cover, and hear nothing from it, until you show it again.',
  settling: 'Your share is covered for a moment while your displays change.',
  moving: 'Your share is covered for a moment while the whole screen changes, such as switching desktops.',
  crossing:
    'Your share is covered while a redaction box spans two screens at different scales. Move it onto one screen.',
  window:
    'Your app share is covered while a redaction box is on: boxes cannot follow a single app yet. Share your screen or an area instead.',
  unknown:
    'Your share is covered while a redaction box is on, because Quendle could not tell which screen is shared. Stop and share the screen again.',
  geometry:
    'Your share is covered while a redaction box is on, because the screen changed shape. Stop and share again.',
};

/**
 * Stands outside the record because no plan gives it as a reason: redactedShare says it while
 * there is no frame, once start() has done waiting for one.
 */
export const NO_PICTURE = 'Your share has no picture yet. If none comes, bring what you are sharing to the front.';
