import { RecentMap } from '../../recent-map.ts';
import type { readFrameIv } from './media-frame.ts';

/** Remembers which frames have arrived. Otherwise a forwarder could play a person's earlier words again. */
export type FrameRepeats = {
  /**
   * False for a frame that has arrived before, or is so late that it may have. Call this only for frames that could be opened,
   * because anybody can write a number.
   */
  isNew(device: string, iv: ReturnType<typeof readFrameIv>): boolean;
};

/** Some seconds of sound or pictures. A frame that is later than that is useless. */
const REMEMBERED_FRAMES = 256;
const MOST_DEVICES = 256;
/** Microphone, camera and screen, anew each time a device comes back. */
const MOST_SOURCES = 64;

/** The last frames of one sender. Each has the place that its number gives it. */
type Source = { latest: number; readonly counters: Float64Array };

export function createFrameRepeats(): FrameRepeats {
  const devices = new RecentMap<string, RecentMap<string, Source>>(MOST_DEVICES);

  function sourceOf(device: string, salt: string): Source {
    const sources = devices.get(device) ?? new RecentMap<string, Source>(MOST_SOURCES);
    const source = sources.get(salt) ?? { latest: -1, counters: new Float64Array(REMEMBERED_FRAMES).fill(-1) };
    // the active sender is the last to be forgotten
    devices.set(device, sources);
    sources.set(salt, source);
    return source;
  }

  return {
    isNew(device, { salt, counter }) {
      const source = sourceOf(device, salt);
      const place = counter % REMEMBERED_FRAMES;
      if (counter <= source.latest - REMEMBERED_FRAMES || source.counters[place] === counter) return false;
      source.counters[place] = counter;
      source.latest = Math.max(source.latest, counter);
      return true;
    },
  };
}
