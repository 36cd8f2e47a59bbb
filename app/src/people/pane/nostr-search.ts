/*
 * Runs one search at a time and keeps its hits, a sentence about it and its AbortController. A
 * start puts a waiting note in place and the answer replaces it; both end in onChange, which is
 * the signal to read the getters again. A reset empties all three without that call, so whoever
 * resets must draw for themselves.
 */
import type { Clock } from '../../../../lib/flow/clock.ts';
import type { FoundProfile } from '../search/search-profiles.ts';

/** Looks for people whom nobody here knows. */
export interface NostrSearch {
  readonly found: readonly FoundProfile[];
  readonly note: string;
  readonly isRunning: boolean;
  start(text: string): void;
  /** What still comes is not heard. */
  reset(): void;
}

export type NostrSearchNeeds = {
  readonly clock: Clock;
  search(text: string, signal: AbortSignal): Promise<readonly FoundProfile[]>;
  onChange(): void;
};

const BETWEEN_MS = 1500;

export function createNostrSearch({ clock, search, onChange }: NostrSearchNeeds): NostrSearch {
  let found: readonly FoundProfile[] = [];
  let note = '';
  let running: AbortController | null = null;
  // Lets the first search through whatever the clock reads. A reset leaves it as it is: 1000 ms
  // after a start the next one is still refused, at 1500 ms it runs.
  let startedAt = Number.NEGATIVE_INFINITY;

  async function run(text: string): Promise<void> {
    const current = new AbortController();
    running = current;
    let outcome: Pick<NostrSearch, 'found' | 'note'>;
    try {
      const people = await search(text, current.signal);
      outcome = { found: people, note: people.length > 0 ? '' : 'No matching Nostr profiles found.' };
    } catch {
      outcome = { found: [], note: 'The Nostr search relay could not be reached. Try again.' };
    }
    // After a reset, or a reset and a new start, a late answer or the error of the abort ends here
    // and overwrites nothing.
    if (running !== current) return;
    ({ found, note } = outcome);
    running = null;
    onChange();
  }

  return {
    get found() {
      return found;
    },
    get note() {
      return note;
    },
    get isRunning() {
      return running !== null;
    },
    start(text) {
      if (running) return;
      const now = clock.steadyMs();
      if (now - startedAt < BETWEEN_MS) note = 'Wait a moment and try again.';
      else {
        startedAt = now;
        note = 'Searching Nostr…';
        void run(text);
      }
      onChange();
    },
    reset() {
      running?.abort();
      running = null;
      found = [];
      note = '';
    },
  };
}
