/** How a picture has been doing, from one look to the next. */
export type VideoState = {
  /** Looks without movement. */
  readonly stalled: number;
  /** It has moved at some time. */
  readonly played: boolean;
  /** Since when it stands still though data arrives, in milliseconds. */
  readonly frozenSince: number | null;
};

export type VideoLook = {
  readonly moving: boolean;
  readonly arriving: boolean;
  /** Its sender says that it is on. */
  readonly advertised: boolean;
  /** The window shows pictures at all. */
  readonly visible: boolean;
  /** Milliseconds that never go back. */
  readonly at: number;
};

export type VideoAction = 'none' | 'park' | 'rebind';

export const NEW_VIDEO: VideoState = { stalled: 0, played: false, frozenSince: null };

const PARKED_AFTER = 2;
const FROZEN_MS = 15_000;

/** Takes away what its sender has switched off, and begins anew with what is stuck on this side. */
export function nextVideoAction(
  state: VideoState,
  { moving, arriving, advertised, visible, at }: VideoLook,
): { readonly action: VideoAction; readonly state: VideoState } {
  if (moving) return { action: 'none', state: { stalled: 0, played: true, frozenSince: null } };
  if (!visible) return { action: 'none', state: { ...state, stalled: 0 } };
  if (!state.played) return { action: 'none', state };
  const stalled = state.stalled + 1;
  if (stalled >= PARKED_AFTER && !arriving && !advertised) return { action: 'park', state: NEW_VIDEO };
  if (!arriving) return { action: 'none', state: { ...state, stalled, frozenSince: null } };
  const frozenSince = state.frozenSince ?? at;
  if (at - frozenSince < FROZEN_MS) return { action: 'none', state: { ...state, stalled, frozenSince } };
  // it has played before: one that stays stuck is counted again
  return { action: 'rebind', state: { stalled: 0, played: true, frozenSince: at } };
}
