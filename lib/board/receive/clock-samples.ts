import type { Clock } from '../../flow/clock.ts';
import type { ClockSample } from './feed-types.ts';

const LIFETIME_MS = 10 * 60 * 1000;

/** How far others' clocks are from this one: the last word of each person counts. */
export function createClockSamples(clock: Clock, self: string) {
  const latest = new Map<string, { readonly date: number; readonly heardAt: number }>();
  return {
    /** `date` is that of something that has just come for the first time, in seconds. */
    hear(person: string, date: number): void {
      latest.set(person, { date, heardAt: clock.steadyMs() });
    },
    list(): readonly ClockSample[] {
      const samples: ClockSample[] = [{ source: self, offsetSeconds: 0 }];
      for (const [source, { date, heardAt }] of latest) {
        const agoMs = clock.steadyMs() - heardAt;
        // by the clock as it is now: it may have been put right since
        const offsetSeconds = date - Math.floor((clock.nowMs() - agoMs) / 1000);
        if (agoMs > LIFETIME_MS) latest.delete(source);
        else if (source !== self) samples.push({ source, offsetSeconds });
      }
      return samples;
    },
  };
}
