import { ArchiveChangedError, type ArchiveStream } from '../../../lib/chat/archive-port.ts';
import { type Clock, pause } from '../../../lib/flow/clock.ts';
import type { WriteQueue } from './write-queue.ts';

/** Streams with records from before there was an index. It takes them in behind everybody's back, one stream at a time. */
export type OlderRecords = {
  add(queue: WriteQueue): void;
  remove(queue: WriteQueue): void;
};

export type OlderRecordsNeeds = {
  /** Takes in the next ones of a stream. True when there are no more. */
  readonly takeIn: (stream: ArchiveStream) => Promise<boolean>;
  readonly onFailure: (error: unknown) => void;
  readonly clock: Clock;
};

/** For whatever the page wants to do in between. */
const PAUSE_MS = 20;

export function createOlderRecords({ takeIn, onFailure, clock }: OlderRecordsNeeds): OlderRecords {
  const unfinished = new Set<WriteQueue>();
  let isRunning = false;

  async function run(): Promise<void> {
    isRunning = true;
    for (const queue of unfinished) {
      while (unfinished.has(queue)) {
        await pause(clock, PAUSE_MS);
        await queue.inTurn(() => takeNext(queue));
      }
    }
    isRunning = false;
  }

  async function takeNext(queue: WriteQueue): Promise<void> {
    if (!unfinished.has(queue)) return;
    try {
      if (await takeIn(queue.stream)) unfinished.delete(queue);
    } catch (error) {
      if (error instanceof ArchiveChangedError) return;
      unfinished.delete(queue);
      onFailure(error);
    }
  }

  return {
    add(queue) {
      unfinished.add(queue);
      if (!isRunning) void run();
    },
    remove: (queue) => void unfinished.delete(queue),
  };
}
