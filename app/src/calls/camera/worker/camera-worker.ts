import { systemClock } from '../../../../../lib/flow/clock.ts';
import type { CameraOrder } from '../camera-orders.ts';
import type { CreateCanvas } from '../canvas-probe.ts';
import { followCamera } from './camera-frames.ts';
import { loadBackdrop } from './load-backdrop.ts';
import { portFrames } from './port-frames.ts';
import { loadSegmenter } from './segmenter.ts';

/** One worker serves one camera, until the page ends it. */

const createCanvas: CreateCanvas = (width, height) => new OffscreenCanvas(width, height);
let follow: ((order: CameraOrder) => void) | null = null;

addEventListener('message', ({ data: order }: MessageEvent<CameraOrder>) => {
  if (order.do !== 'start') return follow?.(order);
  follow = followCamera('port' in order ? { ...order, ...portFrames(order.port) } : order, {
    clock: systemClock,
    createCanvas,
    loadSegmenter: () => loadSegmenter(createCanvas, `${import.meta.env.BASE_URL}camera-vision/`),
    openBackdrop: (choices) => loadBackdrop(choices, createCanvas, `${import.meta.env.BASE_URL}backgrounds/`),
    report: (report) => postMessage(report),
    // the page hears of it
    onFailure: reportError,
  });
});
