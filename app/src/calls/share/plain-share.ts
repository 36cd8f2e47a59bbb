import type { ShareSource } from './own-share.ts';

/** What engines offer beyond the common options. */
type CaptureOptions = DisplayMediaStreamOptions & {
  readonly audio: MediaTrackConstraints & { readonly restrictOwnAudio: boolean };
  readonly systemAudio: 'include';
  readonly windowAudio: 'window';
  readonly selfBrowserSurface: 'exclude';
  readonly surfaceSwitching: 'include';
};

const OPTIONS: CaptureOptions = {
  video: true,
  // others would hear themselves
  audio: { echoCancellation: false, noiseSuppression: false, autoGainControl: false, restrictOwnAudio: true },
  systemAudio: 'include',
  windowAudio: 'window',
  selfBrowserSurface: 'exclude',
  surfaceSwitching: 'include',
};

const CANNOT_SHARE =
  'This browser cannot share a screen. iOS has no way to do it from any browser - use a desktop browser, or the Android app.';

/** A screen, a window or a tab as it is: the engine asks which. */
export const plainShare = ({ mediaDevices }: Navigator): ShareSource => ({
  async start() {
    if (!mediaDevices?.getDisplayMedia) throw new Error(CANNOT_SHARE);
    return mediaDevices.getDisplayMedia(OPTIONS);
  },
  stop() {},
});
