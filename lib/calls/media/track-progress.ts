/** Lost packets are sent again within this time. */
const PROGRESS_MS = 6000;

/** When the last packet of a track arrived, by the engine's own clock. 0 when none has. */
export const lastPacketAt = ({ receiver }: Pick<RTCRtpTransceiver, 'receiver'>): number =>
  Math.max(0, ...receiver.getSynchronizationSources().map(({ timestamp }) => timestamp));

/** Finds out which tracks still receive media, from one check to the next. */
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
