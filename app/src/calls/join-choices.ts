import type { DeviceStore } from '../records/stores.ts';

/** The devices with which a person goes into a room's call, when they have chosen at its door. */
export type JoinChoices = {
  readonly mic: boolean;
  readonly camera: boolean;
  /** Others on the call do not learn where this device is. */
  readonly relayOnly: boolean;
};

const MIC_ON_JOIN = 'quendle.call.micOnJoin';

/** Whether the microphone is on from the start when the person joins a call. */
export function speaksOnJoin(store: DeviceStore): boolean {
  try {
    return store.get(MIC_ON_JOIN) !== 'off';
  } catch {
    return false; // what cannot be read may have been a wish not to be heard
  }
}

export function setSpeaksOnJoin(store: DeviceStore, isOn: boolean): void {
  if (isOn) store.remove(MIC_ON_JOIN);
  else store.set(MIC_ON_JOIN, 'off');
}
