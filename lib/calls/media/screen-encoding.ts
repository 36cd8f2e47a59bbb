import { changeEncoding } from './sender-encoding.ts';

/** The bit rate of a shared screen by its size in pixels, high enough for sharp text. In bits per second. */
const BITRATES: readonly (readonly [above: number, maxBitrate: number])[] = [
  [2560 * 1440, 8_000_000],
  [1920 * 1080, 6_500_000],
  [1280 * 720, 4_500_000],
];
const LEAST_BITRATE = 2_500_000;

export function screenBitrate({ width = 0, height = 0 }: Pick<MediaTrackSettings, 'width' | 'height'>): number {
  const [, found = LEAST_BITRATE] = BITRATES.find(([above]) => width * height > above) ?? [];
  return found;
}

/** Without this, the engine sends a screen to older versions like a camera picture, and blurs its text. */
export async function applyScreenEncoding(sender: RTCRtpSender): Promise<void> {
  if (!sender.track) return;
  const maxBitrate = screenBitrate(sender.track.getSettings());
  await changeEncoding(sender, { maxBitrate, maxFramerate: 30, scaleResolutionDownBy: 1 });
}
