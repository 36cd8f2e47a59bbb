import { type Clock, pause } from '../../../../../../lib/flow/clock.ts';

/** The frames of a captured screen. */
type ScreenFrames = {
  /** Resolves when there are no more. `take` has to close each, and gets the next one when it is done. */
  follow(take: (frame: VideoFrame) => Promise<void> | void): Promise<void>;
  /** Ends the reading, after one more frame. */
  end(): Promise<void>;
};

/** The next frame comes sooner, also to a busy page. Only a window that is minimised gives none. */
const NEXT_FRAME_MS = 1000;

/**
 * The engine lends a page two frames of a screen at once, and counts them over all shares of that screen. One that still waits when
 * the reading ends stays lent until the engine tidies up its memory, and the next shares stand still:
 *
 *   frame 1 is read · frame 2 waits · the reading ends      frame 2 stays lent
 *   frame 1 is read · frame 2 is read · the reading ends    none does
 */
export function readScreen(track: MediaStreamTrack, clock: Clock): ScreenFrames {
  const reader = new MediaStreamTrackProcessor({ track, maxBufferSize: 1 }).readable.getReader();
  let isOver = false;
  let onNext = () => {};
  return {
    async follow(take) {
      for (let next = await reader.read(); !next.done; next = await reader.read()) {
        // the same picture, which does not count as lent, so that it may be kept
        const frame = new VideoFrame(next.value, { timestamp: next.value.timestamp });
        next.value.close();
        await take(frame);
        onNext();
      }
      isOver = true;
    },
    async end() {
      const isRead = new Promise<void>((resolve) => {
        onNext = resolve;
      });
      if (!isOver) await Promise.race([isRead, pause(clock, NEXT_FRAME_MS)]);
      void reader.cancel();
    },
  };
}
