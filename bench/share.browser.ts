import { paintMarks } from '../app/src/calls/share/marks/paint-marks.ts';
import { createRedactionBoxes } from '../app/src/calls/share/protected/boxes/boxes.ts';
import { redactedShare } from '../app/src/calls/share/protected/boxes/redacted-share.ts';
import { startPaintedParts } from '../desktop/src/shell/chromium/page/painted-parts.ts';
import type { RedactionState } from '../lib/desktop-bridge.ts';
import { every, pause, systemClock } from '../lib/flow/clock.ts';
import { createLife } from '../lib/flow/life.ts';

type Screen = { readonly width: number; readonly height: number; readonly boxes: number; readonly marks: number };

const FRAME_MS = 33;
/** While marks fade. */
const MARKS_MS = 50;
const WARM_UP_MS = 1000;

/** Something moves on it all the time. */
function openScreen({ width, height }: Screen): MediaStreamTrack {
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const pen = canvas.getContext('2d') as CanvasRenderingContext2D;
  let turn = 0;
  const stop = every(systemClock, FRAME_MS, () => {
    pen.fillStyle = `hsl(${turn++} 80% 50%)`;
    pen.fillRect((10 * turn) % width, height / 2, 50, 50);
  });
  const track = canvas.captureStream(30).getVideoTracks()[0] as MediaStreamTrack;
  const end = track.stop.bind(track);
  track.stop = () => {
    stop();
    end();
  };
  return track;
}

/** As the desktop has them drawn over the real screen, and reads where they are. */
function showMarks({ width, height, marks }: Screen): () => void {
  if (marks === 0) return () => {};
  const canvas = document.body.appendChild(document.createElement('canvas'));
  canvas.style.cssText = `position: fixed; inset: 0; width: ${width}px; height: ${height}px`;
  const shown = Array.from({ length: marks }, (_, index) => ({
    strokeId: `${index}`,
    points: Array.from({ length: 30 }, (_, step) => ({ x: step / 30, y: (index + Math.sin(step)) / marks })),
    author: { key: `${index % 5}`, label: `Person ${index % 5}` },
    alpha: 1,
  }));
  startPaintedParts({
    main: false,
    platform: '',
    send() {},
    on: (is, run) => is === 'tell-painted' && run({ is } as never),
  });
  const stop = every(systemClock, MARKS_MS, () => paintMarks(canvas, shown, { width, height }, true));
  return () => {
    stop();
    canvas.remove();
  };
}

function count(track: MediaStreamTrack): () => number {
  let frames = 0;
  const look = new WritableStream<VideoFrame>({
    write(frame) {
      frames++;
      frame.close();
    },
  });
  new MediaStreamTrackProcessor({ track, maxBufferSize: 10 }).readable.pipeTo(look).catch(() => {});
  return () => frames;
}

/** How many frames of a screen are captured, and how many of them go out. */
async function share(screen: Screen, seconds: number): Promise<{ readonly sent: number; readonly captured: number }> {
  const life = createLife();
  const bounds = { x: 0, y: 0, width: screen.width, height: screen.height };
  const box = { x: 100, y: 100, width: 360, height: 220 };
  const state: RedactionState = {
    boxes: Array.from({ length: screen.boxes }, (_, index) => ({ id: `${index}`, on: true, bounds: box })),
    displays: [{ id: '1', bounds, scaleFactor: 1 }],
    source: { kind: 'screen', displayId: '1' },
    settleUntil: 0,
  };
  const desktop = {
    redactionBegin: async () => state,
    redactionState: async () => state,
    redactionAction() {},
    onRedactionState: () => () => {},
  };
  const captured = openScreen(screen);
  const clone = captured.clone();
  const boxes = createRedactionBoxes(life, { page: window, clock: systemClock, desktop });
  const source = redactedShare(
    { start: async () => new MediaStream([captured]), stop() {} },
    { document, clock: systemClock, boxes, note() {}, failed: (error) => console.error(error) },
  );
  life.onClose(showMarks(screen));
  const [sent] = (await source.start()).getVideoTracks();
  const [ours, plain] = [count(sent as MediaStreamTrack), count(clone)];
  await pause(systemClock, WARM_UP_MS);
  const before = [ours(), plain()] as const;
  await pause(systemClock, seconds * 1000);
  const result = { sent: ours() - before[0], captured: plain() - before[1] };
  source.stop();
  clone.stop();
  await life.close();
  return result;
}

Object.assign(globalThis, { share });
