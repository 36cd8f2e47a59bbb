import type { Clock } from '../../flow/clock.ts';
import type { ClockSample } from './feed-types.ts';

const LIFETIME_MS = 10 * 60 * 1000;

/** How far others' clocks are from this one: the last word of each person counts. */
export function createClockSamples(clock: Clock, self: string) {
  const latest = new Map<string, { readonly offsetSeconds: number; readonly heardAt: number }>();
  return {
    /** `date` is that of something that has just come for the first time, in seconds. */
    hear(person: string, date: number): void {
      latest.set(person, { offsetSeconds: date - Math.floor(clock.nowMs() / 1000), heardAt: clock.steadyMs() });
    },
    list(): readonly ClockSample[] {
      const samples: ClockSample[] = [{ source: self, offsetSeconds: 0 }];
      for (const [source, { offsetSeconds, heardAt }] of latest) {
        if (clock.steadyMs() - heardAt > LIFETIME_MS) latest.delete(source);
        else if (source !== self) samples.push({ source, offsetSeconds });
      }
      return samples;
    },
  };
}
