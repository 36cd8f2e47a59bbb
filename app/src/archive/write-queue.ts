import { ArchiveChangedError, type ArchiveStream, type KeptEvent } from '../../../lib/chat/archive-port.ts';
import { type Clock, pause } from '../../../lib/flow/clock.ts';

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
  /** Resolves when nothing waits. */
  flushed(): Promise<void>;
};

export type WriteQueueNeeds = {
  readonly write: (events: readonly KeptEvent[]) => Promise<void>;
  /** For everything but lost races. What could not be written is left out. */
  readonly onFailure: (error: unknown) => void;
  readonly clock: Clock;
};

const MOST_AT_ONCE = 200;
const PAUSE_AFTER_LOST_RACE_MS = 1000;

export function createWriteQueue(stream: ArchiveStream, { write, onFailure, clock }: WriteQueueNeeds): WriteQueue {
  const waiting: KeptEvent[] = [];
  let lastTurn: Promise<unknown> = Promise.resolve();
  let writing: Promise<void> | null = null;

  function inTurn<T>(work: () => Promise<T>): Promise<T> {
    const turn = lastTurn.then(work);
    lastTurn = turn.catch(() => {});
    return turn;
  }

  async function writeWaiting(): Promise<void> {
    while (waiting.length > 0) {
      const isWritten = await inTurn(writeNext);
      if (!isWritten) await pause(clock, PAUSE_AFTER_LOST_RACE_MS);
    }
    writing = null;
  }

  /** False when other windows were quicker: then the events go on waiting. */
  async function writeNext(): Promise<boolean> {
    const events = waiting.slice(0, MOST_AT_ONCE);
    try {
      if (events.length > 0) await write(events);
    } catch (error) {
      if (error instanceof ArchiveChangedError) return false;
      onFailure(error);
    }
    waiting.splice(0, events.length);
    return true;
  }

  return {
    stream,
    inTurn,
    waiting,
    add(kept) {
      waiting.push(kept);
      writing ??= writeWaiting();
    },
    clear() {
      waiting.length = 0;
    },
    async flushed() {
      while (writing) await writing;
    },
  };
}
