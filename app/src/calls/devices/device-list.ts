import type { Life } from '../../../../lib/flow/life.ts';
import type { DeviceStore } from '../../records/stores.ts';
import { type CallDevice, chooseDevice, chosenDevice } from './chosen-device.ts';

export type ListedDevice = { readonly id: string; readonly label: string; readonly isUsed: boolean };

/** The microphones, cameras and speakers that there are, and which of them the call uses. */
export type DeviceList = {
  of(device: CallDevice): readonly ListedDevice[];
  choose(device: CallDevice, id: string): void;
  /** Takes the camera on the phone's other side, or else the next one. Null where there is only one. */
  readonly switchCamera: (() => void) | null;
  /** The name of the chosen speaker, and an empty one while the system decides. */
  speaker(): string;
  /** Call this when a device has opened: browsers tell of all devices only after the person has allowed one. */
  lookAgain(): void;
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

/** Where a phone's camera looks. Others don't say it. */
const sideOf = (camera: MediaDeviceInfo): string | undefined =>
  (camera as Partial<InputDeviceInfo>).getCapabilities?.().facingMode?.[0];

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

  /** The browser tells only that there is a device of this kind. */
  const isUntold = (device: CallDevice) => found.some(({ kind, deviceId }) => kind === KINDS[device][0] && !deviceId);

  async function look(): Promise<void> {
    found = await mediaDevices.enumerateDevices();
    if (!life.current()) return;
    const before = missing;
    missing = new Set((Object.keys(KINDS) as CallDevice[]).filter((device) => isMissing(device) && !isUntold(device)));
    for (const device of before) if (!missing.has(device)) use(device);
    // where sound plays on another speaker, nothing tells that it is lost
    use('speaker');
  }

  const update = () => void look().catch((error) => console.warn('The devices could not be listed:', error));
  mediaDevices.addEventListener('devicechange', update, { signal: life.signal });
  update();

  function listedAs(device: CallDevice) {
    const listed = found.filter(({ kind }) => kind === KINDS[device][0]);
    const used = listed.find(({ deviceId }) => deviceId === chosenDevice(store, device)) ?? listed[0];
    return { listed, used };
  }

  function choose(device: CallDevice, id: string): void {
    chooseDevice(store, device, id === SYSTEMS_CHOICE ? null : id);
    use(device);
  }

  return {
    of(device) {
      const [, name] = KINDS[device];
      const { listed, used } = listedAs(device);
      return listed.map((each, place) => ({
        id: each.deviceId,
        label: each.label || `${name} ${place + 1}`,
        isUsed: each === used,
      }));
    },
    choose,
    get switchCamera() {
      const { listed, used } = listedAs('camera');
      if (!used) return null;
      const at = listed.indexOf(used);
      const others = [...listed.slice(at + 1), ...listed.slice(0, at)];
      const next = others.find((each) => sideOf(each) !== sideOf(used)) ?? others[0];
      return next ? () => choose('camera', next.deviceId) : null;
    },
    lookAgain: update,
    speaker: () => (isMissing('speaker') ? null : chosenDevice(store, 'speaker')) ?? '',
  };
}
