/** What a device did that passes on the media of others. */
export type ForwardingStats = {
  /** Frames, except where bytes are named. */
  received: number;
  forwarded: number;
  /** Thrown away because too many waited. */
  dropped: number;
  /** Times when a frame was wanted and none waited. */
  starved: number;
  bytesIn: number;
  bytesOut: number;
};

export const emptyForwardingStats = (): ForwardingStats => ({
  received: 0,
  forwarded: 0,
  dropped: 0,
  starved: 0,
  bytesIn: 0,
  bytesOut: 0,
});

/** Engines leave out counters and have given senseless ones. These count as nothing. */
export const nonNegativeStat = (value: unknown): number =>
  typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : 0;

/** A counter that went back has begun anew, and tells nothing yet. */
export const bitsPerSecond = (earlierBytes: number, laterBytes: number, seconds: number): number =>
  laterBytes < earlierBytes ? 0 : ((laterBytes - earlierBytes) * 8) / seconds;
