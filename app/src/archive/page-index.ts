import {
  ArchiveChangedError,
  type ArchiveSelection,
  ArchiveStorageError,
  type KeptEvent,
} from '../../../lib/chat/archive-port.ts';
import type { ArchiveTurn, SealedEvent, StoredStream } from './archive-database.ts';
import { eventKey } from './archive-keys.ts';
import { type ArchiveEntry, changePages, chooseEntries, type Entries, type PageNote } from './page-entries.ts';
import { openEvent, sealEvent } from './sealed-event.ts';
import { type ArchiveHead, openEntries, openHead, sealPage } from './sealed-page.ts';
import type { StoredAnswer } from './stored-streams.ts';

/**
 * The index lists the events of a stream in their order, so that nobody has to open all of them. Windows do not lock it:
 * each prepares what it wants to write, and writes only if the head is still the one that it began from.
 */

/** The head as a window found it. */
type FoundHead = { readonly head: ArchiveHead; readonly revision: Revision };
/** Another one after each change of the stream. Undefined for an empty stream. */
type Revision = string | undefined;

const MOST_TRIES = 12;
/** How many records of an older version one update takes in. */
const TAKEN_IN_AT_ONCE = 128;

/** Adds what is not there yet, keeps the newest `most`, and takes in the next records of an older version. */
export function updateStream(at: StoredStream, events: readonly KeptEvent[], most: number): Promise<ArchiveHead> {
  const sealed = new Map<KeptEvent, Promise<SealedEvent>>();
  // once for all tries, so that a window that was too slow is quicker the next time
  const sealOnce = (kept: KeptEvent) => {
    const record = sealed.get(kept) ?? sealEvent(at, kept);
    sealed.set(kept, record);
    return record;
  };
  return undisturbed(async () => (await tryToUpdate(at, events, most, sealOnce)).head);
}

export function readStream(at: StoredStream, selection: ArchiveSelection, most: number): Promise<StoredAnswer> {
  return undisturbed(async () => {
    const found = await readHead(at);
    const { head, revision } = found.head.indexed ? found : await tryToUpdate(at, [], most);
    const entries = await chooseEntries(head.pages, selection, (note) => readPage(at, note, revision));
    const keys = await Promise.all(entries.map(([, id]) => eventKey(at.keys, id)));

    const turn = at.database.transaction(['pages', 'events']);
    const records = await Promise.all(keys.map((key) => turn.objectStore('events').get(key)));
    const isMissing = records.includes(undefined);
    if (isMissing && (await findHead(at, turn)).revision !== revision) throw new ArchiveChangedError();

    const opened = await Promise.all(records.map((record) => record && openEvent(at, record)));
    // it may have become quiet since the index was read
    const events = opened.filter((kept) => !!kept).filter(({ quiet }) => !(selection.reseedable && quiet));
    const isUnreadable = head.unreadable || opened.includes(null);
    const lost = entries.filter((_, index) => !opened[index]);
    if (lost.length > 0) await leaveOut(at, lost, most);
    return { events, gap: !head.indexed ? 'preparing' : isMissing ? 'missing' : isUnreadable ? 'unreadable' : null };
  });
}

/** What the index lists passes for known: without these, copies from relays are written in their place. */
async function leaveOut(at: StoredStream, lost: Entries, most: number): Promise<void> {
  try {
    await tryToUpdate(at, [], most, undefined, lost);
  } catch (error) {
    console.warn('The history index still lists messages that cannot be opened:', error);
  }
}

/** The next records of the stream, by their keys. */
export const recordsAfter = ({ database, streamKey }: StoredStream, after = '', most: number): Promise<SealedEvent[]> =>
  database.getAllFromIndex(
    'events',
    'streamKey',
    IDBKeyRange.bound([streamKey, after], [streamKey, '\uffff'], true),
    most,
  );

async function undisturbed<T>(work: () => Promise<T>): Promise<T> {
  for (let tries = 1; ; tries++) {
    try {
      return await work();
    } catch (error) {
      if (!(error instanceof ArchiveChangedError) || tries === MOST_TRIES) throw error;
    }
  }
}

async function tryToUpdate(
  at: StoredStream,
  events: readonly KeptEvent[],
  most: number,
  seal = (kept: KeptEvent): Promise<SealedEvent> => sealEvent(at, kept),
  lost: Entries = [],
): Promise<FoundHead> {
  const found = await readHead(at);
  const older = found.head.indexed ? null : await takeInOlder(at, found.head, events);
  const given = new Map(events.map((kept) => [entryOf(kept), kept]));
  const added = [...(older?.entries ?? []), ...given.keys()];
  const open = (note: PageNote) => readPage(at, note, found.revision);
  const change = await changePages(found.head.pages, added, most, open, lost);

  const kept = [...change.written.values()].flat().flatMap((entry) => given.get(entry) ?? []);
  const isSame = kept.length + lost.length === 0 && change.dropped.every((entry) => given.has(entry));
  if (!older && isSame) return found;

  const head = { ...(older?.head ?? found.head), pages: change.notes };
  const [headPage, pages, records, dropped] = await Promise.all([
    sealPage(at, at.streamKey, head),
    Promise.all([...change.written].map(([key, entries]) => sealPage(at, key, entries))),
    Promise.all(kept.map(seal)),
    Promise.all(change.dropped.map(([, id]) => eventKey(at.keys, id))),
  ]);

  const turn = at.database.transaction(['pages', 'events'], 'readwrite');
  if ((await findHead(at, turn)).revision !== found.revision) throw new ArchiveChangedError();
  const [pageStore, eventStore] = [turn.objectStore('pages'), turn.objectStore('events')];
  await Promise.all([
    ...[headPage, ...pages].map((page) => pageStore.put(page)),
    ...change.emptied.map((key) => pageStore.delete(key)),
    ...records.map((record) => eventStore.put(record)),
    ...dropped.map((key) => eventStore.delete(key)),
    turn.done,
  ]);
  return { head, revision: headPage.revision };
}

async function readHead(at: StoredStream): Promise<FoundHead> {
  const { page, revision } = await findHead(at, at.database.transaction(['pages', 'events']));
  return { head: page ? await openHead(at, page) : { pages: [], indexed: revision === undefined }, revision };
}

/** Without a head, the first record of the stream tells whether somebody removed any. */
async function findHead({ streamKey }: StoredStream, turn: ArchiveTurn) {
  const [page, first] = await Promise.all([
    turn.objectStore('pages').get(streamKey),
    turn.objectStore('events').index('stream').getKey(streamKey),
  ]);
  return { page, revision: page?.revision ?? first };
}

async function readPage(at: StoredStream, [key, createdAt, id]: PageNote, revision: Revision) {
  const page = await at.database.get('pages', key);
  const entries = page ? await openEntries(at, page) : [];
  const last = entries.at(-1);
  // A page that still ends there has all that it had, whatever was added since. So readers need not begin again whenever
  // something arrives.
  if (last?.[0] === createdAt && last[1] === id) return entries;
  if ((await readHead(at)).revision !== revision) throw new ArchiveChangedError();
  throw new ArchiveStorageError('The saved history index is unreadable.');
}

async function takeInOlder(at: StoredStream, { after, unreadable, pages }: ArchiveHead, events: readonly KeptEvent[]) {
  const next = await recordsAfter(at, after, TAKEN_IN_AT_ONCE);
  const last = next.length === TAKEN_IN_AT_ONCE ? next.at(-1) : undefined;
  // what is kept again now may be there already, as quiet
  const again = await Promise.all(
    events.map(async ({ event }) => at.database.get('events', await eventKey(at.keys, event.id))),
  );
  const opened = await Promise.all(
    [...next, ...again.filter((record) => !!record)].map((record) => openEvent(at, record)),
  );
  const head: ArchiveHead = {
    pages,
    indexed: !last,
    ...(last && { after: last.key }),
    ...((unreadable || opened.includes(null)) && { unreadable: true }),
  };
  return { head, entries: opened.filter((kept) => kept !== null).map(entryOf) };
}

const entryOf = ({ event, quiet }: KeptEvent): ArchiveEntry => [event.created_at, event.id, quiet === true];
