import { type Clock, nowSeconds } from '../../flow/clock.ts';
import { RecentMap } from '../../recent-map.ts';

/** Everybody who knows a device's public key can send it events to decrypt. This limits how many it accepts. */
export type InboundSignalLimiter = {
  /** False for an event that has arrived before. */
  admitEvent(id: string): boolean;
  admitUnwrap(): boolean;
  admitSender(device: string): boolean;
};

const WINDOW_SECONDS = 20;
const MOST_UNWRAPS = 4096;
const MOST_OF_A_SENDER = 120;
const REMEMBERED = 4096;

type Window = { readonly start: number; count: number };

export function createInboundSignalLimiter(clock: Clock, mostOfASender = MOST_OF_A_SENDER): InboundSignalLimiter {
  const events = new RecentMap<string, true>(REMEMBERED);
  const senders = new RecentMap<string, Window>(REMEMBERED);
  let unwraps: Window = { start: Number.NEGATIVE_INFINITY, count: 0 };

  function startAnew({ start }: Window): boolean {
    const now = nowSeconds(clock);
    // now lies before the beginning when the clock was set back
    return now < start || now >= start + WINDOW_SECONDS;
  }

  function count(window: Window, most: number): boolean {
    if (window.count >= most) return false;
    window.count += 1;
    return true;
  }

  return {
    admitEvent(id) {
      if (events.has(id)) return false;
      events.set(id, true);
      return true;
    },
    admitUnwrap() {
      if (startAnew(unwraps)) unwraps = { start: nowSeconds(clock), count: 0 };
      return count(unwraps, MOST_UNWRAPS);
    },
    admitSender(device) {
      let window = senders.get(device);
      if (!window || startAnew(window)) {
        window = { start: nowSeconds(clock), count: 0 };
        senders.set(device, window);
      }
      return count(window, mostOfASender);
    },
  };
}
