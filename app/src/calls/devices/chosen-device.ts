import type { DeviceStore } from '../../records/stores.ts';

/** What a person can have several of. */
export type CallDevice = 'mic' | 'camera' | 'speaker';

const RECORDS: Readonly<Record<CallDevice, string>> = {
  mic: 'quendle.call.micDeviceId',
  camera: 'quendle.call.cameraDeviceId',
  speaker: 'quendle.call.speakerDeviceId',
};

/** Null while the system decides. */
export const chosenDevice = (store: DeviceStore, device: CallDevice): string | null => store.get(RECORDS[device]);

export function chooseDevice(store: DeviceStore, device: CallDevice, id: string | null): void {
  if (id === null) store.remove(RECORDS[device]);
  else store.set(RECORDS[device], id);
}

/** Opens the chosen microphone or camera, or the system's own choice while that is away. Rejects as the engine does. */
export async function openChosen(
  mediaDevices: MediaDevices,
  store: DeviceStore,
  device: 'mic' | 'camera',
): Promise<MediaStreamTrack> {
  const kind = device === 'mic' ? 'audio' : 'video';
  const id = chosenDevice(store, device);
  const open = (wanted: MediaTrackConstraints | true) => mediaDevices.getUserMedia({ [kind]: wanted });
  const stream = await (id ? open({ deviceId: { exact: id } }).catch(() => open(true)) : open(true));
  const [track] = stream.getTracks();
  if (!track) throw new Error(`The ${device} gave nothing.`);
  return track;
}
