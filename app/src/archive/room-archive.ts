import {
  ArchiveChangedError,
  type ArchivePort,
  type ArchiveRead,
  type ArchiveSelection,
  ArchiveStorageError,
  type ArchiveStream,
  type KeptEvent,
} from '../../../lib/chat/archive-port.ts';
import { isHexKey } from '../../../lib/check.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import { eachOnce, selectNewest } from './kept-events.ts';
import { createOlderRecords } from './older-records.ts';
import { isArchivableEvent, streamTag } from './sealed-event.ts';
import { createSessionCache } from './session-cache.ts';
import type { StoredAnswer, StoredStreams } from './stored-streams.ts';
import { createWriteQueue, type WriteQueue } from './write-queue.ts';

/** Everything that this device has seen of its rooms. One archive serves the whole page. */
export type RoomArchive = ArchivePort & {
  /** Resolves when nothing waits to be written, or the disk takes nothing. Gives whether all is written. */
  flushed(): Promise<boolean>;
  /** All that is kept of these streams, for a room that moves. Fails rather than leave anything out. */
  migrationSnapshot(streams: readonly ArchiveStream[]): Promise<MigrationSnapshot>;
  /** Nothing of the stream is left when this resolves. What comes in meanwhile is not kept. */
  forget(stream: ArchiveStream): Promise<void>;
};

export type MigrationSnapshot = { readonly complete: true; readonly entries: readonly KeptEvent[] };

export type RoomArchiveNeeds = {
  readonly streams: StoredStreams;
  readonly clock: Clock;
  /** Whether it went over a relay of the person's own, so that no public one may get it. */
  isPrivate?(event: NostrEvent): boolean;
  /** Hears when this device fails to read or write, so that answers may lack something, and when all is written after all. */
  readonly onStorageFailure: (isFailing: boolean) => void;
};

/** Why a read fails that may leave nothing out. */
const GAPS = {
  preparing: () => new ArchiveChangedError('Preparing older saved messages. Search again to continue.'),
  missing: () => new ArchiveStorageError('Some saved messages are missing from this device.'),
  unreadable: () => new ArchiveStorageError('Some saved messages could not be opened.'),
} as const;

const MOST_MIGRATING_STREAMS = 4096;
const LARGEST_KIND = 65_535;

export function createRoomArchive({ streams, clock, isPrivate, onStorageFailure }: RoomArchiveNeeds): RoomArchive {
  const queues = new Map<string, WriteQueue>();
  const cache = createSessionCache();
  const older = createOlderRecords({ takeIn: streams.takeIn, onFailure, clock });
  const forgetting = new Map<WriteQueue, Promise<void>>();
  let timesForgotten = 0;
  let hasFailed = false;

  function onFailure(error: unknown): void {
    if (hasFailed) return;
    hasFailed = true;
    console.warn('room archive could not keep events:', error);
    // apart from here, so that nothing that goes wrong in it stops the archive
    queueMicrotask(() => onStorageFailure(true));
  }

  function onRecovery(): void {
    if ([...queues.values()].some(({ waiting }) => waiting.length > 0)) return;
    hasFailed = false;
    queueMicrotask(() => onStorageFailure(false));
  }

  function queueOf({ kind, d }: ArchiveStream): WriteQueue {
    const stream = { kind, d: d.toLowerCase() };
    const known = queues.get(nameOf(stream));
    if (known) return known;
    const write = (events: readonly KeptEvent[]) => streams.add(stream, events);
    const queue = createWriteQueue(stream, { write, onFailure, onRecovery, clock });
    queues.set(nameOf(stream), queue);
    return queue;
  }

  /** What this page has kept, be it written or not. */
  const inMemory = (queue: WriteQueue) => [...queue.waiting, ...cache.of(nameOf(queue.stream))];

  async function readStored(queue: WriteQueue, wanted: ArchiveSelection, checked = false): Promise<StoredAnswer> {
    try {
      const answer = await streams.read(queue.stream, wanted);
      if (answer.gap === 'preparing') older.add(queue);
      if (answer.gap && checked) throw GAPS[answer.gap]();
      return answer;
    } catch (error) {
      if (checked) throw error;
      if (!(error instanceof ArchiveChangedError)) onFailure(error);
      return { events: [], gap: 'missing' };
    }
  }

  async function readAll(queue: WriteQueue): Promise<readonly KeptEvent[]> {
    const events: KeptEvent[] = [];
    try {
      for await (const portion of streams.all(queue.stream)) events.push(...portion);
    } catch (cause) {
      throw new ArchiveStorageError('Migration archive record cannot be read', { cause });
    }
    return eachOnce([...events, ...inMemory(queue)]);
  }

  async function forget(queue: WriteQueue): Promise<void> {
    timesForgotten++;
    try {
      await queue.inTurn(async () => {
        queue.clear();
        older.remove(queue);
        cache.forget(nameOf(queue.stream));
        await streams.forget(queue.stream);
      });
    } finally {
      forgetting.delete(queue);
    }
  }

  async function flushed(): Promise<boolean> {
    await Promise.all([...queues.values()].map((queue) => queue.flushed()));
    return [...queues.values()].every(({ waiting }) => waiting.length === 0);
  }

  return {
    keep(event, options = {}) {
      const d = streamTag(event);
      if (!d || !isArchivableEvent(event)) return;
      const queue = queueOf({ kind: event.kind, d });
      if (forgetting.has(queue)) return;
      const atHome = (!options.quiet && isPrivate?.(event)) || undefined;
      const quiet = options.quiet || atHome;
      const kept = { event, ...(quiet && { quiet }), ...(atHome && { atHome }) };
      cache.add(nameOf(queue.stream), kept);
      queue.add(kept);
    },

    async read({ checked, onIncomplete, ...wanted }: ArchiveRead): Promise<readonly NostrEvent[]> {
      if (!Number.isSafeInteger(wanted.limit) || wanted.limit < 1) {
        throw new Error('Use an archive read limit of at least one.');
      }
      const queue = queueOf(wanted);
      const { gap, events } = await queue.inTurn(async () => {
        const stored = await readStored(queue, wanted, checked);
        // with these, nobody has to wait until everything is written
        return { gap: stored.gap, events: eachOnce([...stored.events, ...inMemory(queue)]) };
      });
      if (forgetting.has(queue)) return [];
      if (gap || hasFailed) onIncomplete?.();
      return selectNewest(events, wanted).map(({ event }) => event);
    },

    flushed,

    async written(stream) {
      const queue = queueOf(stream);
      await queue.flushed();
      return queue.waiting.length === 0;
    },

    async migrationSnapshot(wanted) {
      if (wanted.length < 1 || wanted.length > MOST_MIGRATING_STREAMS) {
        throw new Error('Invalid migration archive streams');
      }
      if (!wanted.every(isMigratable)) throw new Error('Invalid migration archive stream');
      const wantedQueues = new Set(wanted.map(queueOf));
      if ([...wantedQueues].some((queue) => forgetting.has(queue))) throw new Error('Archive is being forgotten');
      const forgottenBefore = timesForgotten;
      await flushed();
      if (hasFailed) throw new ArchiveStorageError('Archive storage failed before migration');
      const entries: (readonly KeptEvent[])[] = [];
      for (const queue of wantedQueues) entries.push(await queue.inTurn(() => readAll(queue)));
      if (hasFailed || timesForgotten > forgottenBefore) {
        throw new ArchiveChangedError('Archive changed during migration');
      }
      return { complete: true, entries: entries.flat() };
    },

    forget(stream) {
      const queue = queueOf(stream);
      const running = forgetting.get(queue) ?? forget(queue);
      forgetting.set(queue, running);
      return running;
    },
  };
}

const nameOf = ({ kind, d }: ArchiveStream): string => `${kind}:${d}`;

const isMigratable = ({ kind, d }: ArchiveStream): boolean =>
  Number.isInteger(kind) && kind >= 0 && kind <= LARGEST_KIND && isHexKey(d);
