import type { ShareSource } from './own-share.ts';

/** What engines offer beyond the common options. */
type CaptureOptions = DisplayMediaStreamOptions & {
  readonly audio: MediaTrackConstraints & { readonly restrictOwnAudio: boolean };
  readonly systemAudio: 'include';
  readonly windowAudio: 'window';
  readonly selfBrowserSurface: 'exclude';
  readonly surfaceSwitching: 'include';
};

/** Otherwise the engine shrinks the picture to the screen on which this page stands. */
const SIZE = { width: { max: 7680 }, height: { max: 4320 } };

const OPTIONS: CaptureOptions = {
  // others would hear themselves
  audio: { echoCancellation: false, noiseSuppression: false, autoGainControl: false, restrictOwnAudio: true },
  systemAudio: 'include',
  windowAudio: 'window',
  selfBrowserSurface: 'exclude',
  surfaceSwitching: 'include',
};

const CANNOT_SHARE =
  'This browser cannot share a screen. iOS has no way to do it from any browser - use a desktop browser, or the Android app.';

/** A screen, a window or a tab as it is: the engine asks which. With `screensFirst` its list begins with whole screens. */
export const plainShare = ({ mediaDevices }: Navigator, screensFirst = false): ShareSource => ({
  async start() {
    if (!mediaDevices?.getDisplayMedia) throw new Error(CANNOT_SHARE);
    const video = screensFirst ? { ...SIZE, displaySurface: 'monitor' } : SIZE;
    return mediaDevices.getDisplayMedia({ ...OPTIONS, video });
  },
  stop() {},
});
