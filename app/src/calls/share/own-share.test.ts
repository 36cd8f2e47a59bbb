import { expect, test, vi } from 'vitest';
import { createOwnShare } from './own-share.ts';
import { wouldMirrorItself } from './self-mirror.ts';

function capture() {
  const track = (kind: string) =>
    Object.assign(new EventTarget(), {
      id: kind,
      kind,
      readyState: 'live',
      contentHint: '',
      stop: vi.fn(),
      getSettings: () => ({ displaySurface: 'monitor' }),
    });
  const [picture, sound] = [track('video'), track('audio')];
  const stream = { getVideoTracks: () => [picture], getAudioTracks: () => [sound], getTracks: () => [picture, sound] };
  return { picture, sound, stream: stream as unknown as MediaStream };
}

const SOURCE = { stop() {} };
const share = () => createOwnShare({ ownCaptureIds: () => Promise.reject(new Error('No desktop.')), onChange() {} });
const roles = ({ tracks }: ReturnType<typeof share>) => tracks.map(({ role }) => role);

test('a screen that is chosen after the person has left is not shared', async () => {
  const own = share();
  const { picture, sound, stream } = capture();
  let choose = (_: MediaStream) => {};
  const chosen = new Promise<MediaStream>((resolve) => {
    choose = resolve;
  });
  const stop = vi.fn();
  const started = own.start({ ...SOURCE, start: () => chosen, stop });
  expect(await own.start({ ...SOURCE, start: async () => capture().stream })).toBe(false); // one choice at a time
  own.stop();
  choose(stream);
  expect([await started, own.isOn, stop.mock.calls.length]).toEqual([false, false, 1]);
  for (const track of [picture, sound]) expect(track.stop).toHaveBeenCalledOnce();
});

test('a share ends with its picture, and goes on without its sound', async () => {
  const own = share();
  const { picture, sound, stream } = capture();
  expect(await own.start({ ...SOURCE, start: async () => stream })).toBe(true);
  expect([roles(own), own.isMirror, picture.contentHint]).toEqual([['screen', 'screen-audio'], true, 'detail']);
  sound.dispatchEvent(new Event('ended'));
  expect(roles(own)).toEqual(['screen']);
  picture.dispatchEvent(new Event('ended'));
  expect(own.isOn).toBe(false);
});

test('after a refusal the person can choose again', async () => {
  const own = share();
  await expect(own.start({ ...SOURCE, start: () => Promise.reject(new Error('Permission denied')) })).rejects.toThrow();
  expect(await own.start({ ...SOURCE, start: async () => capture().stream })).toBe(true);
});

test('a picture of the program itself is not shown in the program', () => {
  const own = ['window:7:0'];
  const mirrors = [
    [{ displaySurface: 'browser', deviceId: 'web-contents-media-stream://1:2' }, false],
    [{ displaySurface: 'window', deviceId: 'window:5:0' }, false],
    [{ displaySurface: 'window', deviceId: 'window:70:0' }, false],
    [{ displaySurface: 'window', deviceId: 'window:7:2' }, true],
    [{ displaySurface: 'window', deviceId: 'something' }, true],
    [{ displaySurface: 'monitor', deviceId: 'screen:0:0' }, true],
    [{}, true],
  ] as const;
  for (const [captured, isMirror] of mirrors)
    expect(wouldMirrorItself(captured, own), captured.toString()).toBe(isMirror);
});
