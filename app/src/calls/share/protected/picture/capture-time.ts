/**
 * Tells when a frame was captured, which may be long before it comes: a busy computer hands frames on late. A frame names
 * a time of its own capture, so the one that came soonest after its time tells how far the two clocks are apart.
 */
export function createCaptureTime(): (frame: Pick<VideoFrame, 'timestamp'>, now: number) => number {
  let latest: Pick<VideoFrame, 'timestamp'> | null = null;
  let apart = Number.POSITIVE_INFINITY;
  let capturedAt = Number.NEGATIVE_INFINITY;
  return (frame, now) => {
    if (frame === latest) return capturedAt;
    const time = frame.timestamp / 1000;
    // another screen was chosen, whose time begins anew
    if (latest && frame.timestamp < latest.timestamp) apart = Number.POSITIVE_INFINITY;
    latest = frame;
    apart = Math.min(apart, now - time);
    capturedAt = time + apart;
    return capturedAt;
  };
}
