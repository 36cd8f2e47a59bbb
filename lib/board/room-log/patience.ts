import type { Clock } from '../../flow/clock.ts';

/** What does not help the second time will not help the next. */
const MOST_ROUNDS = 8;
/** But a member who spoiled the board again each time may have left. The next change after so long begins the count anew. */
const FRESH_START_MS = 10 * 60_000;

/** How often this device has tried in vain to bring the room into step. */
export function createRounds(clock: Clock) {
  let count = 0;
  let lastAt = Number.NEGATIVE_INFINITY;
  return {
    /** Further tries would not help either. */
    get areOver() {
      return count >= MOST_ROUNDS;
    },
    add() {
      count++;
      lastAt = clock.steadyMs();
    },
    forget() {
      count = 0;
    },
    /** Begins anew when the last try was long ago. Gives whether it did. */
    forgetOld(): boolean {
      const isOld = count >= MOST_ROUNDS && clock.steadyMs() - lastAt > FRESH_START_MS;
      if (isOld) count = 0;
      return isOld;
    },
  };
}

/** A member who sends something large has stopped when no part of it has come for so long. */
const PIECE_MS = 10_000;
/** Members who only pretend to send hold up the others no longer than this. */
const LONGEST_YIELD_MS = 10 * 60_000;

/** Whether another member is sending something large, which may be what the room lacks: then this device lets them go first. */
export function createYielding(clock: Clock) {
  let pieceAt = Number.NEGATIVE_INFINITY;
  let since: number | null = null;
  return {
    heardPiece() {
      pieceAt = clock.steadyMs();
    },
    isDue(): boolean {
      const now = clock.steadyMs();
      if (now - pieceAt > PIECE_MS) return false;
      since ??= now;
      return now - since < LONGEST_YIELD_MS;
    },
    /** The room lacks nothing, so the next wait is a new one. */
    end() {
      since = null;
    },
  };
}
