import { sizeOf } from './cover-paint.ts';

/** Tells one captured window or screen from another: engines let people change it during a share. */
export function nameSource(captured: MediaStreamTrack): string {
  const { deviceId, displaySurface } = captured.getSettings();
  return [captured.id, captured.label, deviceId, displaySurface].join('/');
}

/** What the person has looked at may turn into something else, or into another size: then their choice holds no longer. */
export type SourceWatch = {
  isKnown(frame: VideoFrame): boolean;
  /** The person has seen it as it is now. */
  confirm(): void;
};

export function watchSource(captured: MediaStreamTrack): SourceWatch {
  let known: string | null = null;
  let latest: string | null = null;
  return {
    isKnown(frame) {
      latest = JSON.stringify([nameSource(captured), sizeOf(frame)]);
      known ??= latest;
      return latest === known;
    },
    confirm() {
      known = latest;
    },
  };
}
