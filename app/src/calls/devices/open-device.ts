import type { DeviceStore } from '../../records/stores.ts';
import type { LocalDevices } from '../local-tracks.ts';
import type { Voice } from '../microphone/voice.ts';
import { openChosen } from './chosen-device.ts';

export type LocalDevicesNeeds = {
  readonly mediaDevices: MediaDevices;
  readonly store: DeviceStore;
  readonly voice: Pick<Voice, 'mask'>;
};

/** What the call gets of the person's microphone and camera. */
export const localDevices = ({ mediaDevices, store, voice }: LocalDevicesNeeds): LocalDevices => ({
  async open(device, use) {
    const track = await openChosen(mediaDevices, store, device);
    return device === 'mic' && !use.signal.aborted ? voice.mask(track, use) : track;
  },
});
