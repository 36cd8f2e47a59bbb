import type { DeviceStore } from '../../records/stores.ts';
import type { CameraEffects } from '../camera/camera-effects.ts';
import type { LocalDevices } from '../local-tracks.ts';
import type { Voice } from '../microphone/voice.ts';
import { openChosen } from './chosen-device.ts';

export type LocalDevicesNeeds = {
  readonly mediaDevices: MediaDevices;
  readonly store: DeviceStore;
  readonly voice: Pick<Voice, 'mask'>;
  readonly camera: Pick<CameraEffects, 'apply'>;
};

/** What the call gets of the person's microphone and camera. Each is off when its use ends, whatever fails in between. */
export const localDevices = ({ mediaDevices, store, voice, camera }: LocalDevicesNeeds): LocalDevices => ({
  async open(device, use) {
    const track = await openChosen(mediaDevices, store, device);
    use.signal.addEventListener('abort', () => track.stop());
    // the person may have left while the browser asked them for permission
    if (use.signal.aborted) track.stop();
    use.signal.throwIfAborted();
    return device === 'mic' ? voice.mask(track, use) : camera.apply(track, use);
  },
});
