import type { DeviceStore } from '../../records/stores.ts';

const HIDE_ADDRESS = 'quendle.hide-ip.v1';

/** Whether other members on a call are kept from learning where this device is. One choice for all people here. */
export function hidesAddress(store: DeviceStore): boolean {
  try {
    return store.get(HIDE_ADDRESS) === '1';
  } catch {
    return true; // what cannot be read may have been a wish for privacy
  }
}

export function hideAddress(store: DeviceStore, isHidden: boolean): void {
  if (isHidden) store.set(HIDE_ADDRESS, '1');
  else store.remove(HIDE_ADDRESS);
}
