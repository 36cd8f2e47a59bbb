import { deleteDB, openDB } from 'idb';
import { expect, test, vi } from 'vitest';
import { ArchiveChangedError, compareNewestFirst, type KeptEvent } from '../../../lib/chat/archive-port.ts';
import { eventId, type NostrEvent } from '../../../lib/nostr/event.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { deviceInMemory, personInMemory } from '../records/records-fixture.ts';
import { ARCHIVE_DATABASE, type ArchiveDatabase } from './archive-database.ts';
import { archiveKeys, eventKey, streamKey } from './archive-keys.ts';
import { createStoredStreams } from './archive-store.ts';
import { createRoomArchives } from './archive-streams.ts';
import { createRoomArchive } from './room-archive.ts';
import { sealEvent } from './sealed-event.ts';
import { openEntries, openHead } from './sealed-page.ts';
import type { StoredStreams } from './stored-streams.ts';

const STREAM = { kind: 1460, d: 'ab'.repeat(32) };
const ALL = { limit: 100_000 };

/** Two of them share each second. */
function message(index: number, quiet?: true): KeptEvent {
  const fields = { pubkey: '1'.repeat(64), created_at: 1000 + (index >> 1), kind: STREAM.kind };
  const event = { ...fields, tags: [['d', STREAM.d]], content: `message ${index}` };
  return { event: { id: eventId(event), ...event, sig: '0'.repeat(128) }, ...(quiet && { quiet }) };
}
const messages = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => message(from + index));
const newestFirst = (kept: Iterable<KeptEvent>) => [...kept].sort((a, b) => compareNewestFirst(a.event, b.event));

/** The same numbers in each run. */
function createChance(seed: number) {
  let state = seed;
  return (below: number) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}

/** What the index lists, after making sure that it is sound and that records and index agree. */
async function listed(name: string): Promise<readonly string[]> {
  const database = (await openDB(name)) as unknown as ArchiveDatabase;
  const keys = await archiveKeys(database);
  const at = { keys, streamKey: await streamKey(keys, STREAM) };
  const pages = new Map((await database.getAll('pages')).map((page) => [page.key, page]));
  const records = await database.getAllKeys('events');
  database.close();
  const headPage = pages.get(at.streamKey);
  const head = headPage ? await openHead(at, headPage) : { pages: [] };
  expect(pages.size).toBe(headPage ? head.pages.length + 1 : 0);

  const entries = [];
  for (const [key, createdAt, id, count] of head.pages) {
    const page = await openEntries(at, pages.get(key) as NonNullable<typeof headPage>);
    expect(page.length).toBeLessThanOrEqual(128);
    expect([page.length, ...(page.at(-1) ?? [])].slice(0, 3)).toEqual([count, createdAt, id]);
    entries.push(...page);
  }
  const ids = entries.map(([, id]) => id);
  expect(new Set(ids).size).toBe(ids.length);
  const ordered = entries.map(([created_at, id]) => ({ created_at, id })).sort(compareNewestFirst);
  expect(ordered.map(({ id }) => id)).toEqual(ids);
  expect((await Promise.all(ids.map((id) => eventKey(keys, id)))).sort()).toEqual(records);
  return ids;
}

const idsOf = (kept: Iterable<KeptEvent>) => [...kept].map(({ event }) => event.id);

async function everything(streams: StoredStreams) {
  const events: KeptEvent[] = [];
  for await (const portion of streams.all(STREAM)) events.push(...portion);
  return newestFirst(events);
}

/** The archive tries again, too, when another window was quicker each time. */
async function undisturbed<T>(work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    if (error instanceof ArchiveChangedError) return undisturbed(work);
    throw error;
  }
}

test('two windows that write and read the same stream at once lose nothing and see no holes', async () => {
  const windows = [createStoredStreams({ database: 'busy' }), createStoredStreams({ database: 'busy' })];
  const expected = messages(0, 600);
  const written = new Set<string>();
  const write = async (streams: StoredStreams, order: readonly KeptEvent[]) => {
    for (let at = 0; at < order.length; at += 40) {
      const batch = order.slice(at, at + 40);
      await undisturbed(() => streams.add(STREAM, batch));
      for (const id of idsOf(batch)) written.add(id);
    }
  };
  const read = async (streams: StoredStreams) => {
    while (written.size < expected.length) {
      const before = [...written];
      const { events, gap } = await undisturbed(() => streams.read(STREAM, ALL));
      const found = idsOf(events);
      expect(gap).toBeNull();
      expect(found).toEqual(idsOf(newestFirst(events)));
      expect(new Set(found).size).toBe(found.length);
      expect(before.filter((id) => !found.includes(id))).toEqual([]);
    }
  };
  const [one, two] = windows as [StoredStreams, StoredStreams];
  const shuffled = expected.toSorted((a, b) => (a.event.id < b.event.id ? -1 : 1));
  await Promise.all([write(one, expected.slice(0, 400)), write(two, shuffled), read(one), read(two)]);
  expect(await listed('busy')).toEqual(idsOf(newestFirst(expected)));
  expect(await everything(two)).toEqual(newestFirst(expected));
});

test('whatever is added in whatever order, the newest are there, once, and every part of them can be read', async () => {
  const most = 300;
  const streams = createStoredStreams({ database: 'random', perStream: most });
  const chance = createChance(7);
  let model = new Map<string, KeptEvent>();
  for (let round = 0; round < 60; round++) {
    const start = chance(700);
    const added = Array.from({ length: 1 + chance(60) }, () =>
      message(start + chance(80), chance(5) ? undefined : true),
    );
    await streams.add(STREAM, added);
    for (const kept of added) if (!model.get(kept.event.id)?.quiet) model.set(kept.event.id, kept);
    const kept = newestFirst(model.values()).slice(0, most);
    model = new Map(kept.map((each) => [each.event.id, each]));

    const before = chance(2) ? kept[chance(kept.length)]?.event : undefined;
    const since = chance(2) ? 1000 + chance(350) : undefined;
    const selection = { limit: 1 + chance(150), before, since, reseedable: chance(2) === 1 };
    const expected = kept
      .filter(({ event }) => !before || compareNewestFirst(event, before) > 0)
      .filter(({ event, quiet }) => event.created_at >= (since ?? 0) && !(selection.reseedable && quiet))
      .slice(0, selection.limit);
    expect(await streams.read(STREAM, selection)).toEqual({ events: expected, gap: null });
  }
  expect(await listed('random')).toEqual([...model.keys()]);
});

test('what is known already is not written again', async () => {
  const streams = createStoredStreams({ database: 'repeats', perStream: 200 });
  await streams.add(STREAM, messages(100, 300));
  const put = vi.spyOn(IDBObjectStore.prototype, 'put');
  await streams.add(STREAM, messages(0, 200));
  await streams.read(STREAM, ALL);
  await streams.read({ ...STREAM, d: 'another' }, ALL);
  expect(put).not.toHaveBeenCalled();
  put.mockRestore();
});

test('a database of the first version is taken in little by little, and what was quiet in it stays so', async () => {
  const name = 'first-version';
  const old = (await openDB(name, 1, {
    upgrade(fresh) {
      fresh.createObjectStore('keys');
      fresh.createObjectStore('events', { keyPath: 'key' }).createIndex('stream', 'stream');
    },
  })) as unknown as ArchiveDatabase;
  const keys = await archiveKeys(old);
  const at = { keys, streamKey: await streamKey(keys, STREAM) };
  const kept = Array.from({ length: 300 }, (_, index) => message(index, true));
  for (const each of kept) await old.put('events', await sealEvent(at, each));
  old.close();

  const streams = createStoredStreams({ database: name });
  const first = await streams.read(STREAM, ALL);
  expect([first.events.length, first.gap]).toEqual([128, 'preparing']);
  await streams.add(STREAM, messages(0, 300));
  await expect.poll(() => streams.takeIn(STREAM)).toBe(true);
  expect(await streams.read(STREAM, ALL)).toEqual({ events: newestFirst(kept), gap: null });
  expect(await listed(name)).toHaveLength(300);
});

test('a record that is damaged or gone leaves a gap that is told, until another copy fills it', async () => {
  const streams = createStoredStreams({ database: 'damaged' });
  await streams.add(STREAM, messages(0, 10));
  const database = await openDB('damaged');
  const [record, another] = await database.getAll('events');
  await database.put('events', { ...record, ciphertext: another.ciphertext });
  expect(await streams.read(STREAM, ALL)).toMatchObject({ gap: 'unreadable', events: { length: 9 } });
  await expect(everything(streams)).rejects.toThrow('Some saved messages could not be opened.');
  await streams.add(STREAM, messages(0, 10));
  expect(await streams.read(STREAM, ALL)).toMatchObject({ gap: null, events: { length: 10 } });

  await database.delete('events', record.key);
  expect(await streams.read(STREAM, ALL)).toMatchObject({ gap: 'missing', events: { length: 9 } });
  await streams.add(STREAM, messages(0, 10));
  expect(await listed('damaged')).toHaveLength(10);

  await database.clear('keys');
  const later = createStoredStreams({ database: 'damaged' });
  for (const attempt of [later.read(STREAM, ALL), later.add(STREAM, messages(10, 11))]) {
    await expect(attempt).rejects.toThrow('The device key for saved history is unavailable.');
  }
  expect([await database.count('keys'), await database.count('events')]).toEqual([0, 10]);
  database.close();
});

test('a stream is forgotten whole, also while another window writes, and after it was interrupted', async () => {
  const streams = createStoredStreams({ database: 'forgotten' });
  const other = createStoredStreams({ database: 'forgotten' });
  await streams.forget(STREAM);
  await streams.add(STREAM, messages(0, 2500));

  const begin = IDBDatabase.prototype.transaction;
  let writing = 0;
  const crash = vi.spyOn(IDBDatabase.prototype, 'transaction').mockImplementation(function (this: IDBDatabase, ...how) {
    if (how[1] === 'readwrite' && ++writing === 2) throw new Error('The window is gone.');
    return begin.apply(this, how);
  });
  await expect(streams.forget(STREAM)).rejects.toThrow('cannot read or write');
  crash.mockRestore();
  await expect.poll(() => other.takeIn(STREAM)).toBe(true);
  expect(await other.read(STREAM, ALL)).toMatchObject({ gap: null, events: { length: 500 } });
  expect(await listed('forgotten')).toHaveLength(500);

  await streams.add(STREAM, messages(0, 2500));
  const late = messages(5000, 5100);
  const writeLate = async () => {
    for (const kept of late) await other.add(STREAM, [kept]);
  };
  await Promise.all([streams.forget(STREAM), writeLate()]);
  const left = await listed('forgotten');
  expect(left.filter((id) => !idsOf(late).includes(id))).toEqual([]);
  await streams.forget(STREAM);
  expect(await listed('forgotten')).toEqual([]);
});

test('an erased archive stays erased', async () => {
  const streams = createStoredStreams();
  await streams.add(STREAM, messages(0, 1));
  await deleteDB(ARCHIVE_DATABASE);
  await expect(streams.add(STREAM, messages(1, 2))).rejects.toThrow('Saved history was erased.');
  expect((await indexedDB.databases()).map(({ name }) => name)).not.toContain(ARCHIVE_DATABASE);
});

test('a room that moves takes along what went over a relay of the person’s own, and nothing that was deleted', async () => {
  const [open, atHome, deleted] = messages(0, 3).map(({ event }) => event) as [NostrEvent, NostrEvent, NostrEvent];
  const store = deviceInMemory();
  const start = () => {
    const streams = createStoredStreams({ database: 'archive-of-a-move' });
    const isPrivate = ({ id }: NostrEvent) => id === atHome.id;
    const clock = createFakeClock();
    const archive = createRoomArchive({ streams, clock, isPrivate, onStorageFailure: vi.fn() });
    return { archive, rooms: createRoomArchives(archive, store, clock) };
  };
  const before = start();
  const room = before.rooms.of(STREAM.d, personInMemory());
  room.keep(open);
  room.keep(atHome);
  room.keep(deleted, { quiet: true });
  await before.archive.flushed();

  const { archive, rooms } = start();
  const idsIn = (events: readonly NostrEvent[]) => events.map(({ id }) => id).sort();
  expect(idsIn(await rooms.everythingOf(STREAM.d))).toEqual(idsIn([open, atHome]));
  expect(idsIn(await archive.read({ ...STREAM, ...ALL, reseedable: true }))).toEqual([open.id]);
});
