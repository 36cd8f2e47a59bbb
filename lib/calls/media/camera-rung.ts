import { changeEncoding } from './sender-encoding.ts';

/** The limits for a camera. The more devices receive it, the lower they are. */
export type CameraRung = {
  /** Bits per second. */
  readonly maxBitrate: number;
  /** Frames per second. */
  readonly maxFramerate: number;
  /** Pixels of the picture's shorter side. */
  readonly maxHeight: number;
};

const FEW: CameraRung = { maxBitrate: 800_000, maxFramerate: 24, maxHeight: 540 };
const MANY: CameraRung = { maxBitrate: 500_000, maxFramerate: 15, maxHeight: 360 };

/** Null for no limit. */
export function cameraRungFor(receivers: number): CameraRung | null {
  if (receivers < 2) return null;
  return receivers < 4 ? FEW : MANY;
}

/** Sets the engine's limits for a sender. When the engine refuses, it sends as before. */
export async function applySenderEncoding(sender: RTCRtpSender, rung: CameraRung | null): Promise<void> {
  if (!sender.track) return;
  await changeEncoding(sender, {
    maxBitrate: rung?.maxBitrate,
    maxFramerate: rung?.maxFramerate,
    scaleResolutionDownBy: rung ? scaleFor(sender.track, rung) : 1,
  });
}

function scaleFor(track: MediaStreamTrack, { maxHeight }: CameraRung): number {
  const { width = Number.POSITIVE_INFINITY, height = 0 } = track.getSettings();
  return Math.max(1, Math.min(width, height) / maxHeight);
}
