import { afterEach, expect, test, vi } from 'vitest';
import type { CameraChoices, CameraReport } from './camera-orders.ts';
import { startCameraPipeline } from './camera-pipeline.ts';

/** The development server gives modules. In one the cut-out cannot load, so the whole picture is blurred for ever. */
const openWorker = () => new Worker(new URL('./worker/camera-worker.ts', import.meta.url), { type: 'module' });

const SEEN: CameraChoices = {
  mode: 'off',
  strength: 0.6,
  background: 'slate',
  fish: false,
  framing: false,
  facePrivacy: 'off',
};

let end = new AbortController();
afterEach(() => {
  end.abort();
  vi.unstubAllGlobals();
});

/** A room of narrow stripes: nothing of it is left when it is hidden. */
function start(choices: CameraChoices, needs: Partial<Parameters<typeof startCameraPipeline>[3]> = {}) {
  end = new AbortController();
  const canvas = Object.assign(document.createElement('canvas'), { width: 320, height: 240 });
  const ctx = canvas.getContext('2d') as CanvasRenderingContext2D;
  const timer = setInterval(() => {
    for (let x = 0; x < 320; x += 8) {
      ctx.fillStyle = x % 16 ? '#fff' : '#000';
      ctx.fillRect(x, 0, 8, 240);
    }
  }, 15);
  end.signal.addEventListener('abort', () => clearInterval(timer));
  const camera = canvas.captureStream(60).getVideoTracks()[0] as MediaStreamTrack;
  const use = { signal: end.signal, lost: vi.fn(), failed: vi.fn() };
  const reports: CameraReport[] = [];
  const pipeline = startCameraPipeline(camera, choices, use, {
    document,
    openWorker,
    onReport: (report) => reports.push(report),
    ...needs,
  });
  return { use, reports, pipeline };
}

/** The strongest step between two pixels side by side, in each picture that comes. */
async function watch(track: MediaStreamTrack) {
  const video = Object.assign(document.createElement('video'), { muted: true, srcObject: new MediaStream([track]) });
  const ctx = new OffscreenCanvas(320, 240).getContext('2d', { willReadFrequently: true });
  void video.play();
  return async () => {
    await new Promise((resolve) => video.requestVideoFrameCallback(resolve));
    ctx?.drawImage(video, 0, 0);
    const row = ctx?.getImageData(0, 120, 320, 1).data as Uint8ClampedArray;
    return Math.max(...Array.from({ length: 319 }, (_, x) => Math.abs((row[x * 4] ?? 0) - (row[x * 4 + 4] ?? 0))));
  };
}

const SHARP = 60;

test.each([
  ['the engine gives the frames of a track', true],
  ['a canvas is filmed', false],
])('where %s, the room is never seen again once the person has chosen to hide it', async (_, givesFrames) => {
  if (!givesFrames) vi.stubGlobal('MediaStreamTrackGenerator', undefined);
  const { pipeline, reports } = start(SEEN);
  await pipeline.started;
  expect(reports.at(-1)).toMatchObject({ number: 1, path: 'passthrough', status: 'idle' });
  const nextContrast = await watch(pipeline.track);
  for (const hidden of [{ mode: 'blur' }, { facePrivacy: 'avatar' }, { mode: 'replace' }] as const) {
    await expect.poll(nextContrast).toBeGreaterThan(SHARP);
    pipeline.choose({ ...SEEN, ...hidden });
    expect(pipeline.track.enabled).toBe(false);
    await expect.poll(() => pipeline.track.enabled, { interval: 1 }).toBe(true);
    const seen: number[] = [];
    for (let frame = 0; frame < 10; frame++) seen.push(await nextContrast());
    // an avatar has edges of its own
    if (!('facePrivacy' in hidden)) expect(Math.max(...seen)).toBeLessThan(SHARP);
    expect(reports.at(-1)?.path).toBe('facePrivacy' in hidden ? 'cover' : 'blur-all');
    pipeline.choose(SEEN);
  }
});

test('a camera whose pictures cannot be worked on is off, and says so', async () => {
  const { pipeline, use } = start(SEEN, {
    openWorker: () => new Worker(URL.createObjectURL(new Blob(['throw new Error("No.")']))),
  });
  await expect(pipeline.started).rejects.toThrow(/^The camera cannot be used: .*No\./);
  expect(use.failed).toHaveBeenCalledOnce();
  end.abort();
  expect(pipeline.track.readyState).toBe('ended');
});

test('a browser that cannot work on pictures gives none', () => {
  for (const missing of ['MediaStreamTrackGenerator', 'VideoFrame']) vi.stubGlobal(missing, undefined);
  expect(() => start(SEEN)).toThrow(expect.objectContaining({ name: 'NotSupportedError' }));
});
