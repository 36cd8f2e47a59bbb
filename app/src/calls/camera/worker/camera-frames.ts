import type { CameraOrder, CameraPath, CameraReport } from '../camera-orders.ts';
import type { Size } from '../canvas-probe.ts';
import { countFrames } from './frame-counts.ts';
import { FramePainter, type FramePainterNeeds } from './frame-painter.ts';

export type CameraFramesNeeds = Omit<FramePainterNeeds, 'onChange'> & {
  report(report: CameraReport): void;
  /** Nothing more goes out. */
  onFailure(error: unknown): void;
};

type Start = Extract<CameraOrder, { do: 'start'; frames: unknown }>;

/** How long a camera may take to give its first picture. The work on that may take longer: a busy computer is no fault. */
const PATIENCE_MS = 4000;

/** So often a page that nobody sees sends a picture, where it has to be drawn. */
const HIDDEN_EVERY_MS = 1000;
const REPORT_EVERY_MS = 1000;

/** Gives on what others may see of the camera's frames. Gives what takes the orders that follow. */
export function followCamera(start: Start, needs: CameraFramesNeeds): (order: CameraOrder) => void {
  const { clock, report, onFailure, ...rest } = needs;
  const painter = new FramePainter({ ...rest, clock, onChange: tell });
  const counts = countFrames(clock);
  const [reader, writer] = [start.frames.getReader(), start.out.getWriter()];
  let wanted: Pick<Start, 'number' | 'choices'> = start;
  /** What holds: a frame made by it has gone out. */
  let number = 0;
  let { choices } = start;
  let path: CameraPath = 'blur-all';
  let isHidden = false;
  let paintedAt = 0;
  let toldAt = 0;

  function tell(): void {
    const { status, error, untrustworthy } = painter.finder;
    const { blurPath } = painter.background;
    toldAt = clock.steadyMs();
    report({ number, choices, path, status, error, untrustworthy, blurPath, stats: counts.all });
  }

  async function pass(frame: VideoFrame): Promise<void> {
    const { displayWidth: width, displayHeight: height, timestamp } = frame;
    const began = clock.steadyMs();
    const order = wanted;
    const isNew = order.number !== number;
    if (isHidden && !isNew && path !== 'passthrough' && began - paintedAt < HIDDEN_EVERY_MS) return;
    paintedAt = began;
    const painted = await painter.paint(frame, { width, height }, order.choices);
    const visibleRect = order.choices.portrait && uprightPart({ width, height });
    const { picture } = painted;
    const sent =
      picture || visibleRect
        ? new VideoFrame(picture ?? frame, { timestamp, ...(visibleRect && { visibleRect }) })
        : frame;
    await writer.write(sent);
    sent.close();
    counts.add(painted.path, clock.steadyMs() - began);
    const isNews = isNew || painted.path !== path || clock.steadyMs() - toldAt >= REPORT_EVERY_MS;
    path = painted.path;
    ({ number, choices } = order);
    if (isNews) tell();
  }

  const stopWaiting = clock.later(() => onFailure(new Error('it gave no picture')), PATIENCE_MS);
  async function run(): Promise<void> {
    for (let next = await reader.read(); !next.done; next = await reader.read()) {
      stopWaiting();
      await pass(next.value);
      next.value.close();
    }
  }

  run().catch(onFailure);
  return (order) => {
    if (order.do === 'hidden') isHidden = order.hidden;
    else wanted = order;
  };
}

/** The middle of a picture, 9 to 16. Encoders want even sizes and places. */
function uprightPart({ width, height }: Size): Required<DOMRectInit> {
  const size = Math.max(1, Math.floor(Math.min(width / 18, height / 32)));
  const [wide, high] = [18 * size, 32 * size];
  const before = (whole: number, part: number) => 2 * Math.floor((whole - part) / 4);
  return { x: before(width, wide), y: before(height, high), width: wide, height: high };
}
