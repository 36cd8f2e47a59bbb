import { type Clock, nowSeconds } from '../../flow/clock.ts';
import { RecentMap } from '../../recent-map.ts';
import type { CallSignal } from '../signals/call-signal.ts';

/** Holds signals of devices that this one does not know to be on the call yet. */
export type EarlySignals = {
  keep(device: string, signal: CallSignal): void;
  has(device: string): boolean;
  /** In the order of their arrival. */
  take(device: string): readonly CallSignal[];
};

const MOST_DEVICES = 16;
const MOST_OF_A_DEVICE = 32;
const KEPT_SECONDS = 20;

export function createEarlySignals(clock: Clock): EarlySignals {
  const waiting = new RecentMap<string, readonly { readonly signal: CallSignal; readonly at: number }[]>(MOST_DEVICES);
  return {
    keep(device, signal) {
      const before = waiting.get(device) ?? [];
      waiting.set(device, [...before, { signal, at: nowSeconds(clock) }].slice(-MOST_OF_A_DEVICE));
    },
    has: (device) => waiting.has(device),
    take(device) {
      const said = waiting.get(device) ?? [];
      waiting.delete(device);
      const isFresh = (at: number) => Math.abs(nowSeconds(clock) - at) <= KEPT_SECONDS;
      return said.filter(({ at }) => isFresh(at)).map(({ signal }) => signal);
    },
  };
}
