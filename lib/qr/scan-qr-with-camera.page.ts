/*
 * Runs the scanner in a real browser against a canvas that stands in for the camera. `prepare`
 * replaces `getUserMedia` with the canvas's stream, so it has to run before the scan starts, and
 * `runs` tells whether the tracks were stopped.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { fakeCamera } from './camera-fixture.ts';
import { encodeQr, QrCapacityError } from './encode-qr.ts';
import { scanQrWithCamera } from './scan-qr-with-camera.ts';

/**
 * The letters outside ASCII show whether the text survives encoding and decoding as UTF-8.
 */
const LINK = `bunker://${'7'.repeat(64)}?relay=wss%3A%2F%2Fr.example%2F&secret=größer`;

afterEach(() => vi.restoreAllMocks());

function prepare() {
  const camera = fakeCamera();
  onTestFinished(camera.end);
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockResolvedValue(camera.stream);
  const view = Object.assign(document.createElement('video'), { muted: true });
  return { view, show: camera.show, runs: () => camera.stream.getTracks().map((track) => track.readyState) };
}

test.each([
  ['dark on light', { dark: '#111', light: '#fff' }],
  ['light on dark', { dark: '#eee', light: '#222' }],
])('the camera reads a code that is %s, until the scan ends', async (_, colours) => {
  const { view, show, runs } = prepare();
  show(LINK, colours);
  const left = new AbortController();
  const text = await new Promise((onText, failed) => {
    // Later frames call `onText` again, which has no effect on a settled promise.
    scanQrWithCamera({ view, signal: left.signal, onText }).catch(failed);
  });
  expect(text).toBe(LINK);
  left.abort();
  expect(runs()).toEqual(['ended']);
});

test('a camera that starts after the person has left is switched off again', async () => {
  const { view, runs } = prepare();
  await scanQrWithCamera({ view, signal: AbortSignal.abort(), onText() {} });
  expect(runs()).toEqual(['ended']);
});

test('tells a text that is too long for a code from other errors', () => {
  // 177 modules is the largest size of a QR code, so one more byte fits nowhere.
  expect(encodeQr('x'.repeat(2953), 'L')).toHaveLength(177);
  expect(() => encodeQr('x'.repeat(2954), 'L')).toThrow(QrCapacityError);
});
