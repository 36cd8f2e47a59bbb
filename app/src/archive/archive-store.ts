import {
  ArchiveChangedError,
  ArchiveStorageError,
  type ArchiveStream,
  type KeptEvent,
} from '../../../lib/chat/archive-port.ts';
import { DatabaseErasedError } from '../../../lib/storage/database-connection.ts';
import {
  ARCHIVE_DATABASE,
  type ArchiveDatabase,
  type ArchiveKeys,
  archiveConnection,
  type SealedEvent,
  type StoredStream,
} from './archive-database.ts';
import { archiveKeys, keptArchiveKeys, streamKey } from './archive-keys.ts';
import { readStream, recordsAfter, updateStream } from './page-index.ts';
import { openEvent } from './sealed-event.ts';
import type { StoredStreams } from './stored-streams.ts';

export type StoredStreamsOptions = {
  readonly database?: string;
  /** How many events a stream keeps: the newest. */
  readonly perStream?: number;
};

const ERASED = 'Saved history was erased. Load this page again to keep any.';
const PER_STREAM = 50_000;
const READ_AT_ONCE = 500;
/** Other rooms wait no longer than this takes. */
const FORGOTTEN_AT_ONCE = 2_000;

export function createStoredStreams(options: StoredStreamsOptions = {}): StoredStreams {
  const { database: name = ARCHIVE_DATABASE, perStream = PER_STREAM } = options;
  const connect = archiveConnection(name);
  let keys: Promise<ArchiveKeys> | null = null;

  /** The same for as long as the window is open, unless they could not be had. */
  function keysIn(database: ArchiveDatabase): Promise<ArchiveKeys> {
    keys ??= archiveKeys(database).catch((error) => {
      keys = null;
      throw error;
    });
    return keys;
  }

  async function open(stream: ArchiveStream): Promise<StoredStream> {
    const database = await connect();
    const own = await keysIn(database);
    return { database, keys: own, stream, streamKey: await streamKey(own, stream) };
  }

  return {
    add: (stream, events) => plainly(async () => void (await updateStream(await open(stream), events, perStream))),
    read: (stream, selection) => plainly(async () => readStream(await open(stream), selection, perStream)),
    takeIn: (stream) => plainly(async () => (await updateStream(await open(stream), [], perStream)).indexed),

    async *all(stream) {
      const at = await plainly(() => open(stream));
      let after: string | undefined;
      do {
        const records = await plainly(() => recordsAfter(at, after, READ_AT_ONCE));
        yield await plainly(() => Promise.all(records.map((record) => openOrFail(at, record))));
        after = records.length === READ_AT_ONCE ? records.at(-1)?.key : undefined;
      } while (after);
    },

    forget: (stream) =>
      plainly(async () => {
        const database = await connect();
        const keys = await keptArchiveKeys(database);
        if (keys) await forgetStream(database, await streamKey(keys, stream));
      }),
  };
}

async function openOrFail(at: StoredStream, record: SealedEvent): Promise<KeptEvent> {
  const kept = await openEvent(at, record);
  if (!kept) throw new ArchiveStorageError('Some saved messages could not be opened.');
  return kept;
}

/**
 * The index goes with the first portion. So whatever a crash leaves behind is taken in again, and no page lists an event
 * that is gone.
 */
async function forgetStream(database: ArchiveDatabase, key: string): Promise<void> {
  let found: number;
  do {
    const turn = database.transaction(['pages', 'events'], 'readwrite');
    const [pages, events] = [turn.objectStore('pages'), turn.objectStore('events')];
    const [pageKeys, eventKeys] = await Promise.all([
      pages.index('stream').getAllKeys(key),
      events.index('stream').getAllKeys(key, FORGOTTEN_AT_ONCE),
    ]);
    await Promise.all([
      ...pageKeys.map((each) => pages.delete(each)),
      ...eventKeys.map((each) => events.delete(each)),
      turn.done,
    ]);
    found = eventKeys.length;
  } while (found === FORGOTTEN_AT_ONCE);
}

/** Whatever the browser says, callers have two cases to tell apart. */
async function plainly<T>(work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    if (error instanceof ArchiveChangedError || error instanceof ArchiveStorageError) throw error;
    const isErased = error instanceof DatabaseErasedError;
    throw new ArchiveStorageError(isErased ? ERASED : 'This device cannot read or write its saved history.', {
      cause: error,
    });
  }
}
