import { expect, test, vi } from 'vitest';
import { createDeviceStore } from '../../records/stores.ts';
import { localDevices } from './open-device.ts';

/** A camera that is there once the person has allowed it, and pictures that cannot be worked on. */
function setUp() {
  const end = new AbortController();
  const camera = Object.assign(new EventTarget(), { stop: vi.fn() });
  let allow = () => {};
  const allowed = new Promise<void>((resolve) => {
    allow = resolve;
  });
  const apply = vi.fn(() => Promise.reject(new Error('It cannot be covered.')));
  const mediaDevices = {
    async getUserMedia() {
      await allowed;
      return { getTracks: () => [camera] };
    },
  } as unknown as MediaDevices;
  const store = createDeviceStore({ get: () => null, set() {}, remove() {}, keys: () => [] });
  const opened = localDevices({
    mediaDevices,
    store,
    voice: { mask: vi.fn() },
    camera: { apply },
    onAllowed() {},
  }).open('camera', {
    signal: end.signal,
    muted() {},
    lost() {},
    failed() {},
  });
  return { end, camera, allow, apply, opened };
}

test('a camera whose pictures cannot go out is off when its use ends', async () => {
  const { end, camera, allow, opened } = setUp();
  allow();
  await expect(opened).rejects.toThrow('It cannot be covered.');
  end.abort();
  expect(camera.stop).toHaveBeenCalled();
});

test('a camera that the person allows after they have left is off at once', async () => {
  const { end, camera, allow, apply, opened } = setUp();
  end.abort();
  allow();
  await expect(opened).rejects.toThrow();
  expect(camera.stop).toHaveBeenCalled();
  expect(apply).not.toHaveBeenCalled();
});
