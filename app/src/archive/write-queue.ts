import { ArchiveChangedError, type ArchiveStream, type KeptEvent } from '../../../lib/chat/archive-port.ts';
import { type Clock, pause } from '../../../lib/flow/clock.ts';
import { createTurns } from '../../../lib/flow/turns.ts';

/**
 * What this page does with one stream. Reads and writes take turns, or they would overtake each other all the time while a
 * relay delivers.
 */
export type WriteQueue = {
  readonly stream: ArchiveStream;
  inTurn<T>(work: () => Promise<T>): Promise<T>;
  /** Writes it soon. */
  add(kept: KeptEvent): void;
  /** What is not written yet. */
  readonly waiting: readonly KeptEvent[];
  /** Nothing of it is written any more. To be called in turn. */
  clear(): void;
  /** Resolves when nothing waits any more, or the disk takes nothing. */
  flushed(): Promise<void>;
};

export type WriteQueueNeeds = {
  readonly write: (events: readonly KeptEvent[]) => Promise<void>;
  /** For everything but lost races. What could not be written waits until the disk takes it. */
  readonly onFailure: (error: unknown) => void;
  /** Called once the disk has taken all that it had refused. */
  readonly onRecovery: () => void;
  readonly clock: Clock;
};

const MOST_AT_ONCE = 200;
const PAUSE_AFTER_LOST_RACE_MS = 1000;
const PAUSE_AFTER_FAILURE_MS = 5000;

export function createWriteQueue(stream: ArchiveStream, needs: WriteQueueNeeds): WriteQueue {
  const { write, onFailure, onRecovery, clock } = needs;
  const waiting: KeptEvent[] = [];
  const inTurn = createTurns();
  let writing: Promise<void> | null = null;
  let isRefused = false;
  let stopRetry = () => {};

  function writeNow(): void {
    stopRetry();
    writing ??= writeWaiting();
  }

  async function writeWaiting(): Promise<void> {
    while (waiting.length > 0) {
      const outcome = await inTurn(writeNext);
      if (outcome === 'failed') {
        stopRetry = clock.later(writeNow, PAUSE_AFTER_FAILURE_MS);
        break;
      }
      if (outcome === 'overtaken') await pause(clock, PAUSE_AFTER_LOST_RACE_MS);
    }
    writing = null;
  }

  /** Other windows may be quicker. What is not written goes on waiting. */
  async function writeNext(): Promise<'written' | 'overtaken' | 'failed'> {
    const events = waiting.slice(0, MOST_AT_ONCE);
    try {
      if (events.length > 0) await write(events);
    } catch (error) {
      if (error instanceof ArchiveChangedError) return 'overtaken';
      isRefused = true;
      onFailure(error);
      return 'failed';
    }
    waiting.splice(0, events.length);
    if (isRefused && waiting.length === 0) {
      isRefused = false;
      onRecovery();
    }
    return 'written';
  }

  return {
    stream,
    inTurn,
    waiting,
    add(kept) {
      waiting.push(kept);
      writeNow();
    },
    clear() {
      waiting.length = 0;
    },
    async flushed() {
      while (writing) await writing;
    },
  };
}
