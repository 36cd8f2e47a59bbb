/*
 * Holds the sentences that the viewer shows in its status line: why a picture is gone, how to use
 * it, and what the engine refused.
 */
import type { ShareView } from '../share-view.ts';

/**
 * Leaving out 'live' makes the compiler ask for a sentence whenever a status is added.
 */
export const GONE: Readonly<Record<Exclude<ShareView['status'], 'live'>, string>> = {
  left: 'The sharer has left the call.',
  ended: 'Screen sharing has ended.',
  reconnecting: 'Screen sharing has stopped or is reconnecting.',
};

/**
 * Coarse means touch, where pinching takes the place of scrolling.
 */
export const zoomHint = (isCoarse: boolean): string =>
  isCoarse
    ? 'Tap Draw to draw on the screen. Pinch or use + and − to zoom. Drag to move around.'
    : 'Scroll or use + and − to zoom. Drag to move around.';

/**
 * Follows the zoom hint on the same line, so it has to stand as a sentence of its own.
 */
export const FIT_HINT = 'Fit to screen resets the view.';
export const DRAW_HINT =
  'Draw on the shared screen. Everyone sees your drawing as you move. Marks fade after a couple of seconds.';
export const PRESS_TO_START = 'Press the shared screen to start its video.';
export const FULL_SCREEN_REFUSED = 'Fullscreen could not open. You can still zoom or pop out the share.';
export const POP_OUT_REFUSED = 'The pop-out was blocked. Allow pop-ups for this site, or use fullscreen here.';
