import { type Clock, every } from '../../../../../../lib/flow/clock.ts';
import type { Life } from '../../../../../../lib/flow/life.ts';
import { FULL_FRAME } from '../../../camera/worker/auto-framer.ts';
import { createFrameCopy } from '../../../camera/worker/frame-copy.ts';
import { openCanvas, type Picture, paintPicture } from './cover-paint.ts';
import { readScreen } from './read-screen.ts';

export type PaintedShareNeeds = {
  readonly clock: Clock;
  /** Has what others see. */
  readonly canvas: HTMLCanvasElement;
  /**
   * Asked again and again, since what has to be covered may move while the picture stands still. `drawn` is what to draw the frame
   * from. Both are null before the first one.
   */
  pictureOf(frame: VideoFrame | null, drawn: CanvasImageSource | null): Picture;
  failed(error: unknown): void;
};

export type PaintedShare = {
  /** The painted picture, and the sound of the capture. */
  readonly stream: MediaStream;
  /** Resolves with the first frame of the capture. */
  readonly started: Promise<void>;
  /** Paints at once, because something must be seen no longer. */
  paint(): void;
};

const LOOK_EVERY_MS = 33;
/** A frame goes out at least this often, for members who come later. */
const SEND_EVERY_MS = 1000;

export function screenOf(captured: MediaStream): MediaStreamTrack {
  const [screen] = captured.getVideoTracks();
  if (!screen) throw new Error('No screen picture was provided.');
  return screen;
}

/**
 * Sends a captured picture as it was planned, frame by frame. Nothing of the capture goes out in any other way, and with the
 * first frame that cannot be painted the share ends. A hidden share is silent. The capture belongs to it from here on.
 */
export function paintShare(life: Life, captured: MediaStream, needs: PaintedShareNeeds): PaintedShare {
  const { clock, canvas, pictureOf, failed } = needs;
  const { promise: started, resolve } = Promise.withResolvers<void>();
  const sound = captured.getAudioTracks();
  const track = new MediaStreamTrackGenerator({ kind: 'video' });
  const writer = track.writable.getWriter();
  const frames = readScreen(screenOf(captured), clock);
  const copy = createFrameCopy((width, height) => new OffscreenCanvas(width, height));
  let frame: VideoFrame | null = null;
  let drawn: CanvasImageSource | null = null;
  /** Whether frames are drawn at present, and not just passed on. */
  let isPainted = false;
  let sent = { frame: null as VideoFrame | null, look: '', at: Number.NEGATIVE_INFINITY };

  function fail(error: unknown): void {
    if (!life.current()) return;
    void life.close();
    failed(error);
  }

  function paint(): void {
    if (!life.current()) return;
    try {
      const now = clock.steadyMs();
      const picture = pictureOf(frame, drawn);
      const { plan } = picture;
      for (const each of sound) each.enabled = plan.mode !== 'cover' || plan.reason !== 'hidden';
      const look = JSON.stringify(picture);
      if (frame === sent.frame && look === sent.look && now < sent.at + SEND_EVERY_MS) return;
      const next = new VideoFrame(sourceOf(picture), { timestamp: now * 1000 });
      writer.write(next).then(() => next.close(), fail);
      sent = { frame, look, at: now };
    } catch (error) {
      fail(error);
    }
  }

  /**
   * The source of a frame. Where nothing is hidden it goes on as it is: at the size of a large screen, painting costs every
   * second frame.
   */
  function sourceOf(picture: Picture): VideoFrame | HTMLCanvasElement {
    const isWhole = picture.plan.mode === 'pass' && picture.part === FULL_FRAME;
    // the first frame is planned at once, because it tells how long after their capture frames come
    isPainted = frame !== null && (!isWhole || canvas.isConnected); // the person looks at such a canvas
    if (frame && !isPainted) return frame;
    paintPicture(openCanvas(canvas), drawn, picture);
    return canvas;
  }

  async function take(next: VideoFrame): Promise<void> {
    const picture = isPainted && life.current() ? await copy(next) : next;
    frame?.close();
    frame = next;
    drawn = picture;
    paint();
    resolve();
  }

  life.onClose(every(clock, LOOK_EVERY_MS, paint));
  life.onClose(() => {
    // the element that shows the track hears of its end
    writer.close().catch(() => {});
    frame?.close();
  });
  life.onClose(frames.end);
  paint();
  frames.follow(take).then(async () => {
    await life.close();
    frame?.close(); // it may have come after the end
  }, fail);
  return { stream: new MediaStream([track, ...sound]), started, paint };
}

/** Whatever becomes of the share, and also when it comes after its end. */
export function stopWith(life: Life, captured: MediaStream): MediaStream {
  life.onClose(() => {
    for (const track of captured.getTracks()) track.stop();
  });
  return captured;
}
