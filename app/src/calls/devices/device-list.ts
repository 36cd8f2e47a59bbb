import type { Life } from '../../../../lib/flow/life.ts';
import type { DeviceStore } from '../../records/stores.ts';
import { type CallDevice, chooseDevice, chosenDevice } from './chosen-device.ts';

export type ListedDevice = { readonly id: string; readonly label: string; readonly isUsed: boolean };

/** The microphones, cameras and speakers that there are, and which of them the call uses. */
export type DeviceList = {
  of(device: CallDevice): readonly ListedDevice[];
  choose(device: CallDevice, id: string): void;
  /** The name of the chosen speaker, and an empty one while the system decides. */
  speaker(): string;
};

export type DeviceListNeeds = {
  readonly mediaDevices: Pick<MediaDevices, 'enumerateDevices' | 'addEventListener'>;
  readonly store: DeviceStore;
  /** Another one is to be used: it was chosen, or the chosen one has come back. An open device says itself when it is lost. */
  use(device: CallDevice): void;
};

const KINDS: Readonly<Record<CallDevice, readonly [kind: MediaDeviceKind, name: string]>> = {
  mic: ['audioinput', 'Microphone'],
  camera: ['videoinput', 'Camera'],
  speaker: ['audiooutput', 'Speaker'],
};

/** Under this name the engine lists whatever the system prefers at the moment. */
const SYSTEMS_CHOICE = 'default';

export function followDevices(life: Life, { mediaDevices, store, use }: DeviceListNeeds): DeviceList {
  let found: readonly MediaDeviceInfo[] = [];
  /** The chosen ones that are away. */
  let missing = new Set<CallDevice>();

  function isMissing(device: CallDevice): boolean {
    const id = chosenDevice(store, device);
    return id !== null && !found.some(({ deviceId }) => deviceId === id);
  }

  async function look(): Promise<void> {
    found = await mediaDevices.enumerateDevices();
    if (!life.current()) return;
    const before = missing;
    missing = new Set((Object.keys(KINDS) as CallDevice[]).filter(isMissing));
    for (const device of before) if (!missing.has(device)) use(device);
    // where sound plays on another speaker, nothing tells that it is lost
    use('speaker');
  }

  const update = () => void look().catch((error) => console.warn('The devices could not be listed:', error));
  mediaDevices.addEventListener('devicechange', update, { signal: life.signal });
  update();

  return {
    of(device) {
      const [kind, name] = KINDS[device];
      const listed = found.filter((each) => each.kind === kind);
      const used = listed.find(({ deviceId }) => deviceId === chosenDevice(store, device)) ?? listed[0];
      return listed.map((each, place) => ({
        id: each.deviceId,
        label: each.label || `${name} ${place + 1}`,
        isUsed: each === used,
      }));
    },
    choose(device, id) {
      chooseDevice(store, device, id === SYSTEMS_CHOICE ? null : id);
      use(device);
    },
    speaker: () => (isMissing('speaker') ? null : chosenDevice(store, 'speaker')) ?? '',
  };
}
