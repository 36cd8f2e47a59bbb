import type { Seconds } from '../../../../lib/flow/clock.ts';
import type { DeviceStore } from '../../records/stores.ts';

const KEY = 'quendle.send-delay';
export const SEND_DELAYS: readonly number[] = [0, 5, 10];

/** For so many seconds the person can undo what they sent. */
export function readSendDelay(store: DeviceStore): number {
  try {
    const seconds = Number(store.get(KEY));
    return SEND_DELAYS.includes(seconds) ? seconds : 0;
  } catch {
    // a setting that cannot be read keeps nobody from writing
    return 0;
  }
}

export const saveSendDelay = (store: DeviceStore, seconds: Seconds): void => store.set(KEY, String(seconds));
