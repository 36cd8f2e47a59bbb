/*
 * Checks which devices are listed, used and opened as they come and go, with an EventTarget in
 * place of the browser's media devices and a store in memory. The list learns of devices
 * asynchronously, so the tests let a timer pass after creating it, after a `devicechange` event or
 * after `lookAgain`, and only then read it.
 */
import { expect, test, vi } from 'vitest';
import { createLife } from '../../../../lib/flow/life.ts';
import { deviceInMemory } from '../../records/records-fixture.ts';
import { openChosen } from './chosen-device.ts';
import { followDevices } from './device-list.ts';

/**
 * The label falls back to the id, so that expectations can name a device by its id.
 */
const device = (kind: MediaDeviceKind, deviceId: string, label = deviceId) => ({ kind, deviceId, label });
/**
 * The empty label of `built-in` stands for a device without a name: it is second among the
 * microphones and so becomes "Microphone 2".
 */
const BUILT_IN = [
  device('audioinput', 'default', 'Default'),
  device('audioinput', 'built-in', ''),
  device('audiooutput', 'default'),
];
/**
 * One headset is two entries that share an id, which is why microphone and speaker are chosen
 * separately.
 */
const HEADSET = [device('audioinput', 'headset'), device('audiooutput', 'headset')];

test('a chosen headset is used again when it comes back, and others in the meantime', async () => {
  const mediaDevices = Object.assign(new EventTarget(), {
    plugged: [...BUILT_IN, ...HEADSET],
    // Reads `plugged` at each call, so a later change shows at the next look.
    enumerateDevices: async () => mediaDevices.plugged as MediaDeviceInfo[],
  });
  const store = deviceInMemory();
  const use = vi.fn();
  const list = followDevices(createLife(), { mediaDevices, store, use });
  // Gives the devices that `use` was called with since the event. Earlier calls, such as those
  // from `choose`, are cleared first.
  async function plug(plugged: typeof BUILT_IN): Promise<unknown[]> {
    use.mockClear();
    mediaDevices.plugged = plugged;
    mediaDevices.dispatchEvent(new Event('devicechange'));
    // A timer fires only after the pending promise steps, so the look is over by then.
    await new Promise((resolve) => setTimeout(resolve));
    return use.mock.calls.flat();
  }
  const used = () => list.of('mic').find(({ isUsed }) => isUsed)?.label;

  await plug([...BUILT_IN, ...HEADSET]);
  expect(list.of('mic').map(({ label }) => label)).toEqual(['Default', 'Microphone 2', 'headset']);
  expect([used(), list.speaker()]).toEqual(['Default', '']);
  list.choose('mic', 'headset');
  list.choose('speaker', 'headset');
  expect([used(), list.speaker()]).toEqual(['headset', 'headset']);
  // The microphone is lost too but not reported, since an open one says so itself. The speaker is
  // reported at each look.
  expect(await plug(BUILT_IN)).toEqual(['speaker']);
  expect([used(), list.speaker()]).toEqual(['Default', '']);
  // Both were missing and are back, so the calls are mic, speaker and speaker again; only the
  // first matters here.
  expect(await plug([...BUILT_IN, ...HEADSET])).toContain('mic');
  expect([used(), list.speaker()]).toEqual(['headset', 'headset']);
  // `default` is stored as no choice, and the first one listed then counts as used.
  list.choose('mic', 'default');
  expect(used()).toBe('Default');
});

test('a browser that tells of no devices before the person has allowed one lists them all afterwards', async () => {
  // The empty id marks a camera the browser does not tell about yet. The chosen `back` therefore
  // does not count as missing, and finding it later is no return.
  let plugged = [device('videoinput', '')];
  const mediaDevices = Object.assign(new EventTarget(), { enumerateDevices: async () => plugged as MediaDeviceInfo[] });
  const use = vi.fn();
  const store = deviceInMemory([['quendle.call.cameraDeviceId', 'back']]);
  const list = followDevices(createLife(), { mediaDevices, store, use });
  await new Promise((resolve) => setTimeout(resolve));
  expect([list.of('camera').length, list.switchCamera]).toEqual([1, null]);
  plugged = [device('videoinput', 'front'), device('videoinput', 'back')];
  list.lookAgain();
  await new Promise((resolve) => setTimeout(resolve));
  expect(list.of('camera').find(({ isUsed }) => isUsed)?.label).toBe('back');
  expect(list.switchCamera).not.toBeNull();
  // the chosen one was there all the time, and need not be opened anew
  expect(use).not.toHaveBeenCalledWith('camera');
});

test('a phone’s camera gives way to the one on its other side, and any other to the next', async () => {
  async function switchThrough(cameras: readonly (readonly [id: string, side?: string])[]): Promise<unknown[]> {
    const devices = cameras.map(([id, side]) => {
      // Without a side the list is empty, so the camera's side reads as undefined.
      const getCapabilities = () => ({ facingMode: side ? [side] : [] });
      return { ...device('videoinput', id), getCapabilities };
    });
    const mediaDevices = Object.assign(new EventTarget(), {
      enumerateDevices: async () => devices as unknown as MediaDeviceInfo[],
    });
    const list = followDevices(createLife(), { mediaDevices, store: deviceInMemory(), use() {} });
    await new Promise((resolve) => setTimeout(resolve));
    // Presses once for each camera. With a single one `switchCamera` is null and the camera stays.
    return cameras.map(() => {
      list.switchCamera?.();
      return list.of('camera').find(({ isUsed }) => isUsed)?.label;
    });
  }
  // From `front` the first on another side is `wide`. From `wide` the search goes on to `far`,
  // which looks the same way and is passed over, then to `front`. So `far` is never reached.
  expect(
    await switchThrough([
      ['front', 'user'],
      ['wide', 'environment'],
      ['far', 'environment'],
    ]),
  ).toEqual(['wide', 'front', 'wide']);
  // No camera tells its side, so none differs and the next in the list is taken, starting over
  // after the last.
  expect(await switchThrough([['lid'], ['desk']])).toEqual(['desk', 'lid']);
  expect(await switchThrough([['lid']])).toEqual(['lid']);
});

test('in place of a chosen microphone that is away, the system’s own opens', async () => {
  const track = {};
  const getUserMedia = vi.fn(async ({ audio }: MediaStreamConstraints) => {
    // Only the request for an exact id fails; the second one, with plain `true`, succeeds.
    if (audio !== true) throw new DOMException('It is away.', 'OverconstrainedError');
    return { getTracks: () => [track] };
  });
  const store = deviceInMemory([['quendle.call.micDeviceId', 'headset']]);
  expect(await openChosen({ getUserMedia } as unknown as MediaDevices, store, 'mic')).toBe(track);
  expect(getUserMedia.mock.calls[0]).toEqual([{ audio: { deviceId: { exact: 'headset' } } }]);
});
