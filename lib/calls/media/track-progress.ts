/** What is lost on the way is sent again within such a time. */
const PROGRESS_MS = 6000;

/** When the last part of a track came in, by the engine's own count. 0 when none has. */
export const lastPacketAt = ({ receiver }: Pick<RTCRtpTransceiver, 'receiver'>): number =>
  Math.max(0, ...receiver.getSynchronizationSources().map(({ timestamp }) => timestamp));

/** Tells which tracks still bring something, from one look to the next. */
export class TrackProgress {
  readonly #seen = new WeakMap<MediaStreamTrack, { readonly packetAt: number; readonly at: number }>();

  /** `now` is in milliseconds. */
  look(track: MediaStreamTrack, packetAt: number, now: number): boolean {
    const before = this.#seen.get(track);
    if (packetAt > (before?.packetAt ?? 0)) {
      this.#seen.set(track, { packetAt, at: now });
      return true;
    }
    return before !== undefined && now - before.at < PROGRESS_MS;
  }
}
