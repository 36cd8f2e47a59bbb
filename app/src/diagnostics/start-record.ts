import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import type { DeviceFacts } from './device-report.ts';

const KEY = 'quendle.last-start.v1';

/**
 * Keeps the time of this start and says whether it really stands in storage. What the start before left there is the
 * proof that storage outlives the program.
 */
export function createStartRecord(store: KeyValueStore, startedAt: number): () => DeviceFacts['storage'] {
  let lastStart: number | null | undefined;
  return () => {
    try {
      if (lastStart === undefined) lastStart = readTime(store.get(KEY));
      store.set(KEY, String(startedAt));
      return { keeps: store.get(KEY) === String(startedAt), lastStart };
    } catch {
      return { keeps: false, lastStart: null };
    }
  };
}

/** The latest time that a date can show. */
const LATEST_TIME = 8.64e15;

function readTime(text: string | null): number | null {
  const time = text && /^\d+$/.test(text) ? Number(text) : Number.NaN;
  return time <= LATEST_TIME ? time : null;
}
