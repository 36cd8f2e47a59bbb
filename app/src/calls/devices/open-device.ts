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
  /** The person has allowed a device. */
  onAllowed(): void;
};

/** What the call gets of the person's microphone and camera. Each is off when its use ends, whatever fails in between. */
export const localDevices = ({ mediaDevices, store, voice, camera, onAllowed }: LocalDevicesNeeds): LocalDevices => ({
  async open(device, use) {
    const track = await openChosen(mediaDevices, store, device);
    use.signal.addEventListener('abort', () => track.stop());
    // the person may have left while the browser asked them for permission
    if (use.signal.aborted) track.stop();
    use.signal.throwIfAborted();
    onAllowed();
    const tellMuted = () => use.muted(track.muted);
    for (const change of ['mute', 'unmute']) track.addEventListener(change, tellMuted);
    if (track.muted) tellMuted();
    return device === 'mic' ? voice.mask(track, use) : camera.apply(track, use);
  },
});
