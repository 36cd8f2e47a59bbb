/*
 * Drives createRoomArchive over in-memory streams and a fake clock, so retries and the taking in
 * of older records run when a test passes time. A test builds an archive with start, keeps events,
 * and compares what the archive answers with what the streams hold underneath. The two can differ,
 * because answers also contain what still waits or was kept in this session. Failures come from
 * steps that reject, put in at the start or later on the same streams object.
 */
import { expect, test, vi } from 'vitest';
import { ArchiveChangedError, ArchiveStorageError, type ArchiveStream } from '../../../lib/chat/archive-port.ts';
import { eventId, type NostrEvent } from '../../../lib/nostr/event.ts';
import { KINDS } from '../../../lib/room/kinds.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createMemoryStreams } from './memory-streams-fixture.ts';
import { createRoomArchive } from './room-archive.ts';
import type { StoredStreams } from './stored-streams.ts';

const T = 1_767_225_600;
/**
 * Has letters on purpose: toUpperCase then gives a different string, which the tests of reading
 * and of migrating need.
 */
const ROOM = 'ab'.repeat(32);
const OTHER = 'cd'.repeat(32);
const STREAM = { kind: KINDS.CHAT, d: ROOM };

/** Nobody checks signatures here. */
function message(at: number, d = ROOM): NostrEvent {
  const event = { pubkey: '1'.repeat(64), created_at: T + at, kind: KINDS.CHAT, tags: [['d', d]], content: `${at}` };
  // The id follows from the fields, so message(1) called twice is one event to the archive, while
  // the same number in another room is a different one.
  return { id: eventId(event), ...event, sig: '0'.repeat(128) };
}

const messages = (count: number, d = ROOM) => Array.from({ length: count }, (_, index) => message(index, d));
const texts = (events: readonly NostrEvent[]) => events.map(({ content }) => content);
/**
 * Stands for another window having been quicker. The archive does not count this as a failure of
 * storage, unlike the error of broken.
 */
const changed = async () => Promise.reject(new ArchiveChangedError());
const broken = async () => Promise.reject(new ArchiveStorageError('The disk is gone.'));

/** A test puts what fails in the place of single steps. */
function memoryStreams() {
  const streams = createMemoryStreams();
  return { ...streams, add: vi.fn<StoredStreams['add']>(streams.add) };
}

function start(changes: Partial<StoredStreams> = {}) {
  // The archive looks up add, read and all on this object at each call, so a test may replace them
  // later. It takes takeIn once while being created, so that one has to come in through changes.
  const streams = Object.assign(memoryStreams(), changes);
  const clock = createFakeClock();
  const onStorageFailure = vi.fn();
  return { streams, clock, onStorageFailure, archive: createRoomArchive({ streams, clock, onStorageFailure }) };
}

test('what was just kept is read at once, newest first, and written in portions', async () => {
  const { archive, streams } = start();
  for (const event of messages(450)) archive.keep(event);
  expect(texts(await archive.read({ ...STREAM, limit: 2 }))).toEqual(['449', '448']);
  // all of them, though the memory for lost disks holds fewer
  expect(await archive.read({ ...STREAM, limit: 1000 })).toHaveLength(450);

  await archive.flushed();
  // 450 events make two full portions of 200 and a rest of 50.
  expect(streams.add.mock.calls.map(([, events]) => events.length)).toEqual([200, 200, 50]);
  // A second archive over the same stored data starts with an empty session cache, so these
  // answers can come from the streams alone.
  const { archive: next } = start(streams);
  expect(texts(await next.read({ ...STREAM, limit: 2, before: message(300) }))).toEqual(['299', '298']);
  // Stream names are lowercased before the lookup, so the capitals reach the same stream. The
  // bound since is inclusive: 448 and 449 remain.
  expect(texts(await next.read({ ...STREAM, d: ROOM.toUpperCase(), limit: 9, since: T + 448 }))).toEqual([
    '449',
    '448',
  ]);
});

test('an event that was once kept as quiet stays quiet', async () => {
  const { archive } = start();
  const [first, second] = [message(1), message(2)];
  archive.keep(first, { quiet: true });
  archive.keep(first);
  archive.keep(second);
  await archive.flushed();
  // By now the plain record of this event is written, so the quiet mark has to win over a stored
  // record too, not just over one that still waits.
  archive.keep(second, { quiet: true });
  expect(texts(await archive.read({ ...STREAM, limit: 9 }))).toEqual(['2', '1']);
  // Giving events back to relays relies on this: what its author deleted is kept again as quiet,
  // and a reseedable read then leaves it out.
  expect(await archive.read({ ...STREAM, limit: 9, reseedable: true })).toEqual([]);
});

test('reads and writes of one stream take turns, and wait for no other stream', async () => {
  const { archive, streams } = start();
  const running = new Set<string>();
  const overtaken: string[] = [];
  let release = () => {};
  const held = new Promise<void>((resolve) => {
    release = resolve;
  });
  // Taken before the replacement below, or the new steps would call themselves.
  const { add, read } = streams;
  const alone = async <T>({ d }: ArchiveStream, work: () => Promise<T>) => {
    // A second step on a stream that starts before the first has ended is noted here; the list
    // must stay empty.
    if (running.has(d)) overtaken.push(d);
    running.add(d);
    if (d === OTHER) await held;
    const result = await work();
    running.delete(d);
    return result;
  };
  Object.assign(streams, {
    add: (stream, events) => alone(stream, () => add(stream, events)),
    read: (stream, wanted) => alone(stream, () => read(stream, wanted)),
  } satisfies Partial<StoredStreams>);

  archive.keep(message(1, OTHER));
  const waits = archive.read({ ...STREAM, d: OTHER, limit: 9 });
  for (const event of messages(300)) archive.keep(event);
  // The other stream is still held at this point. If one stream waited for another, this would
  // never resolve, as release comes after it.
  expect(await Promise.all([1, 2, 3].map((limit) => archive.read({ ...STREAM, limit })))).toHaveLength(3);
  release();
  expect(texts(await waits)).toEqual(['1']);
  await archive.flushed();
  expect(overtaken).toEqual([]);
});

test('a stream that cannot be written loses only itself, and the person hears of it once', async () => {
  const { archive, streams, onStorageFailure } = start();
  const { add } = streams;
  // The stream that works does not end the failure: recovery is reported once no queue has
  // anything waiting, and the events of ROOM still wait.
  streams.add = vi.fn((stream, events) => (stream.d === ROOM ? broken() : add(stream, events)));
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  for (const event of [message(1), message(2, OTHER), message(3), message(4, OTHER)]) archive.keep(event);
  await archive.flushed();
  archive.keep(message(5));
  await archive.flushed();

  const onIncomplete = vi.fn();
  expect(texts(await archive.read({ ...STREAM, limit: 9, onIncomplete }))).toEqual(['5', '3', '1']);
  // The stored answer has no gap here. The caller is told because the archive as a whole is
  // failing.
  expect(onIncomplete).toHaveBeenCalled();
  expect(await streams.read({ ...STREAM, d: OTHER }, { limit: 9 })).toMatchObject({ events: { length: 2 } });
  await expect(archive.migrationSnapshot([STREAM])).rejects.toThrow('Archive storage failed before migration');
  expect([onStorageFailure, warn].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);
  warn.mockRestore();
});

test('what the disk has refused waits in memory, and is written once the disk takes it', async () => {
  const { archive, streams, clock, onStorageFailure } = start();
  const { add } = streams;
  streams.add = vi.fn(broken);
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  for (const event of messages(700)) archive.keep(event);
  await archive.flushed();
  expect(await archive.read({ ...STREAM, limit: 1000 })).toHaveLength(700);
  streams.add = add;
  // Nothing new is kept meanwhile, so it is the queue's own repeated try that writes the 700
  // events.
  await clock.pass(5000);
  expect(await streams.read(STREAM, { limit: 1000 })).toMatchObject({ events: { length: 700 } });
  // One call for the failure and one for the recovery, however many portions were refused or
  // written in between.
  expect(onStorageFailure.mock.calls).toEqual([[true], [false]]);
  warn.mockRestore();
});

test('other windows that are quicker cost time, and no event', async () => {
  const { archive, streams, clock, onStorageFailure } = start();
  const { add, read } = streams;
  streams.add = vi.fn(changed);
  for (const event of messages(3)) archive.keep(event);
  expect(texts(await archive.read({ ...STREAM, limit: 9 }))).toEqual(['2', '1', '0']);
  await clock.pass(2500);
  expect(streams.add).toHaveBeenCalledTimes(3);
  streams.add = add;
  await clock.pass(1000);
  expect(await streams.read(STREAM, { limit: 9 })).toMatchObject({ events: { length: 3 } });

  const onIncomplete = vi.fn();
  streams.read = changed;
  // The stored part is lost with the failed read, but the session cache still holds events after
  // they were written.
  expect(texts(await archive.read({ ...STREAM, limit: 2, onIncomplete }))).toEqual(['2', '1']);
  expect(onIncomplete).toHaveBeenCalledOnce();
  await expect(archive.read({ ...STREAM, limit: 2, checked: true })).rejects.toThrow(ArchiveChangedError);
  streams.read = read;
  await archive.read({ ...STREAM, limit: 2, onIncomplete });
  // Still the one call from before: a lost race leaves no lasting mark, so the next good read
  // counts as complete.
  expect(onIncomplete).toHaveBeenCalledOnce();
  expect(onStorageFailure).not.toHaveBeenCalled();
});

test.for([
  ['preparing', 'Preparing older saved messages. Search again to continue.'],
  ['missing', 'Some saved messages are missing from this device.'],
  ['unreadable', 'Some saved messages could not be opened.'],
] as const)('an answer with a gap (%s) says so, or fails when it is checked', async ([gap, text]) => {
  const { archive } = start({ read: async () => ({ events: [{ event: message(1) }], gap }) });
  const onIncomplete = vi.fn();
  expect(await archive.read({ ...STREAM, limit: 9, onIncomplete })).toHaveLength(1);
  expect(onIncomplete).toHaveBeenCalledOnce();
  await expect(archive.read({ ...STREAM, limit: 9, checked: true })).rejects.toThrow(text);
});

test('older records are taken in behind the first read, stream by stream, and not for a forgotten one', async () => {
  const left = new Map([
    [ROOM, 3],
    [OTHER, 2],
  ]);
  const order: string[] = [];
  const { archive, clock } = start({
    read: async ({ d }) => ({ events: [], gap: left.get(d) ? 'preparing' : null }),
    async takeIn({ d }) {
      order.push(d);
      // The count also falls on the try that rejects below. ROOM goes 3, 2, 1, 0 in three tries,
      // and the rejected second one does not cost it its turn.
      left.set(d, (left.get(d) ?? 0) - 1);
      // somebody else did it
      if (order.length === 2) return changed();
      return left.get(d) === 0;
    },
  });
  // Each read that answers with the gap preparing puts its stream in line; reading OTHER twice
  // must not bring it extra tries.
  for (const d of [ROOM, OTHER, OTHER]) await archive.read({ ...STREAM, d, limit: 1 });
  await clock.pass(1000);
  expect(order).toEqual([ROOM, ROOM, ROOM, OTHER, OTHER]);

  left.set(ROOM, 100);
  await archive.read({ ...STREAM, limit: 1 });
  await archive.forget(STREAM);
  await clock.pass(1000);
  expect(left.get(ROOM)).toBe(100);
});

test('a stream that is being forgotten takes nothing in, and is empty and usable afterwards', async () => {
  const { archive, streams } = start();
  for (const event of [...messages(300), message(1, OTHER)]) archive.keep(event);
  const reading = archive.read({ ...STREAM, limit: 9 });
  // The second call gets the promise of the first, so the stream is cleared once.
  const forgotten = Promise.all([archive.forget(STREAM), archive.forget(STREAM)]);
  archive.keep(message(301));
  await expect(archive.migrationSnapshot([STREAM])).rejects.toThrow('Archive is being forgotten');
  // This read was asked for before the forgetting, yet it gives nothing, because the archive looks
  // again after its turn.
  expect(await reading).toEqual([]);
  await forgotten;
  await archive.flushed();
  expect(await streams.read(STREAM, { limit: 9 })).toMatchObject({ events: [] });
  expect(await archive.read({ ...STREAM, d: OTHER, limit: 9 })).toHaveLength(1);
  archive.keep(message(302));
  expect(texts(await archive.read({ ...STREAM, limit: 9 }))).toEqual(['302']);
});

test('a snapshot holds every event of each stream once', async () => {
  const { archive } = start();
  for (const event of messages(3)) archive.keep(event);
  archive.keep(message(1), { quiet: true });
  archive.keep(message(7, OTHER));
  // STREAM is named twice, but both lead to the same queue, which is read once.
  const { complete, entries } = await archive.migrationSnapshot([STREAM, { ...STREAM, d: OTHER }, STREAM]);
  expect(complete).toBe(true);
  expect(entries.map(({ event, quiet }) => event.content + (quiet ? ' quiet' : '')).sort()).toEqual([
    '0',
    '1 quiet',
    '2',
    '7',
  ]);
});

test('a snapshot fails rather than leave out what cannot be opened', async () => {
  const { archive, streams } = start();
  archive.keep(message(1));
  // Fails after a first portion, so that a snapshot cannot pass with the part read so far or with
  // what memory holds.
  streams.all = async function* () {
    yield [];
    await broken();
  };
  await expect(archive.migrationSnapshot([STREAM])).rejects.toThrow('Migration archive record cannot be read');
});

test('the archive refuses requests that no caller may make', async () => {
  const { archive } = start();
  for (const limit of [0, 1.5, Number.NaN]) {
    await expect(archive.read({ ...STREAM, limit })).rejects.toThrow('Use an archive read limit of at least one.');
  }
  // One more than the 4096 allowed. The length is checked before duplicates fall away, so
  // repeating one stream is enough.
  for (const streams of [[], Array(4097).fill(STREAM)]) {
    await expect(archive.migrationSnapshot(streams)).rejects.toThrow('Invalid migration archive streams');
  }
  // Reading accepts capitals, a snapshot does not. The second kind is one above the largest,
  // 65535.
  for (const stream of [
    { ...STREAM, d: ROOM.toUpperCase() },
    { ...STREAM, kind: 65_536 },
  ]) {
    // Anchored at both ends, since a plain string would also match the message about the list,
    // which merely adds an s.
    await expect(archive.migrationSnapshot([stream])).rejects.toThrow(/^Invalid migration archive stream$/);
  }
});
