import type { ArchiveSelection, ArchiveStream, KeptEvent } from '../../../lib/chat/archive-port.ts';

/**
 * What the database of this device does with one stream at a time. It knows no queue and no cache: `room-archive.ts` sees to
 * it that the calls of one window for one stream take turns. Fails with `ArchiveChangedError` when other windows were quicker
 * twelve times in a row, and with `ArchiveStorageError` for everything that the person has to know.
 */
export type StoredStreams = {
  /** Adds those that are not there yet. One that is there becomes quiet when it is kept as quiet now. */
  add(stream: ArchiveStream, events: readonly KeptEvent[]): Promise<void>;
  read(stream: ArchiveStream, selection: ArchiveSelection): Promise<StoredAnswer>;
  /** Takes the next records of an older version into the index. True when there are no more of them. */
  takeIn(stream: ArchiveStream): Promise<boolean>;
  /** Every event of the stream, a portion at a time, in no order. Fails on one that cannot be opened. */
  all(stream: ArchiveStream): AsyncIterable<readonly KeptEvent[]>;
  /** Nothing of it is left when this resolves. Makes no key. */
  forget(stream: ArchiveStream): Promise<void>;
};

export type StoredAnswer = {
  /** Newest first. */
  readonly events: readonly KeptEvent[];
  /** Why there may be more than that. Only `preparing` passes by itself. */
  readonly gap: null | 'preparing' | 'missing' | 'unreadable';
};
