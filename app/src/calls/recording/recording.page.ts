import { beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { systemClock } from '../../../../lib/flow/clock.ts';
import { expectWarning } from '../../../../testing/expect-warning.ts';
import { createCompositor, type RecordedCall, type RecordedPerson, type VideoLayout } from './compositor.ts';
import { finishFile } from './finish-file.ts';
import { createCallRecorder } from './recorder.ts';
import { recordingFileName } from './recording-types.ts';

const clock = systemClock;

// no sound starts before somebody has touched the page
beforeAll(() => userEvent.click(document.body));

function tone(): MediaStreamTrack {
  const context = new AudioContext();
  const oscillator = context.createOscillator();
  const to = context.createMediaStreamDestination();
  oscillator.connect(to);
  oscillator.start();
  onTestFinished(() => context.close());
  return to.stream.getAudioTracks()[0] as MediaStreamTrack;
}

/** A camera that sees one colour. */
function camera(colour: string): MediaStreamTrack {
  const canvas = Object.assign(document.createElement('canvas'), { width: 320, height: 180 });
  const pen = canvas.getContext('2d') as CanvasRenderingContext2D;
  const timer = setInterval(() => {
    pen.fillStyle = colour;
    pen.fillRect(0, 0, 320, 180);
  }, 50);
  onTestFinished(() => clearInterval(timer));
  return canvas.captureStream(20).getVideoTracks()[0] as MediaStreamTrack;
}

const person = (id: string, more: Partial<RecordedPerson> = {}): RecordedPerson => ({
  id,
  label: id,
  camera: null,
  fallback: 'Camera off',
  isSpeaking: false,
  isMuted: false,
  ...more,
});

function compose(layout: VideoLayout, look: () => RecordedCall | null) {
  const onFailed = vi.fn();
  const compositor = createCompositor({ layout, document, clock, look, onFailed });
  onTestFinished(compositor.close);
  return { ...compositor, onFailed };
}

/** The colour in the middle of the picture. */
async function seen(track: MediaStreamTrack): Promise<readonly number[]> {
  const video = document.createElement('video');
  video.muted = true;
  video.srcObject = new MediaStream([track]);
  await video.play();
  const canvas = Object.assign(document.createElement('canvas'), {
    width: video.videoWidth,
    height: video.videoHeight,
  });
  const pen = canvas.getContext('2d') as CanvasRenderingContext2D;
  pen.drawImage(video, 0, 0);
  expect([video.videoWidth, video.videoHeight]).toEqual([1280, 720]);
  return [...pen.getImageData(640, 300, 1, 1).data.slice(0, 3)];
}

test('the picture shows who speaks, and the file opens again with its sound', async () => {
  const red = camera('#ff0000');
  const people = [person('ann'), person('ben', { camera: red, isSpeaking: true })];
  const { track, onFailed } = compose('speaker', () => ({ origin: 'Choir', people, share: null }));
  await expect.poll(async () => (await seen(track))[0]).toBeGreaterThan(200);

  const onEnded = vi.fn();
  const recorder = createCallRecorder({ video: track, mostBytes: 1e8, clock, onEnded });
  recorder.setTracks([tone()]);
  // a busy engine may take seconds until it writes anything
  await expect.poll(() => recorder.bytes).toBeGreaterThan(0);
  recorder.pause();
  const { elapsedMs } = recorder;
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect([recorder.isPaused, recorder.elapsedMs]).toEqual([true, elapsedMs]);
  recorder.resume();
  const [file, again] = await Promise.all([recorder.stop(), recorder.stop()]);
  expect(file.size).toBe(again.size);

  const whole = await finishFile(new File([file], 'a.webm', { type: 'video/webm' }));
  const video = Object.assign(document.createElement('video'), { src: URL.createObjectURL(whole), muted: true });
  await video.play();
  // players know where it ends, and can jump
  expect([video.duration > 0, Number.isFinite(video.duration), whole.type]).toEqual([true, true, 'video/webm']);
  expect([video.videoWidth, video.videoHeight]).toEqual([1280, 720]);
  const sound = await new OfflineAudioContext(1, 1, 48_000).decodeAudioData(await whole.arrayBuffer());
  const loudest = sound.getChannelData(0).reduce((most, value) => Math.max(most, Math.abs(value)), 0);
  expect(loudest).toBeGreaterThan(0.1);
  expect([onEnded.mock.calls, onFailed.mock.calls]).toEqual([[], []]);
});

test('what cannot be finished stays as it is', async () => {
  expectWarning('A recording stays without its duration');
  const file = new File(['no recording'], 'a.webm');
  expect(await finishFile(file)).toBe(file);
});

test('a file that grows too large ends once, and says why', async () => {
  const onEnded = vi.fn();
  const recorder = createCallRecorder({ video: null, mostBytes: 1, clock, onEnded });
  recorder.setTracks([tone()]);
  await expect.poll(() => onEnded).toHaveBeenCalled();
  expect((await recorder.stop()).size).toBeGreaterThan(1);
  expect(onEnded.mock.calls).toEqual([['it reached the largest file a room can share']]);
});

test('a call that is gone ends its picture', async () => {
  expectWarning('A recording’s picture could not be composed');
  let call: RecordedCall | null = {
    origin: '',
    people: Array.from({ length: 30 }, (_, index) => person(`${index}`)),
    share: null,
  };
  const { onFailed } = compose('gallery', () => call);
  call = null;
  await expect.poll(() => onFailed.mock.calls).toEqual([['video composition failed']]);
});

test('a file is called by its day and type', () => {
  const start = new Date(2026, 2, 3, 9, 5).getTime();
  expect(recordingFileName(start, 'audio/ogg;codecs=opus')).toBe('call-recording-2026-03-03-0905.ogg');
  expect(recordingFileName(start, 'video/mp4')).toBe('call-recording-2026-03-03-0905.mp4');
});
