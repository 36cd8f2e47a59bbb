import { openDB, unwrap } from 'idb';
import { expect, onTestFinished, test, vi } from 'vitest';
import { expectWarning } from '../../testing/expect-warning.ts';
import { createFakeClock } from '../../testing/fake-clock.ts';
import { openDatabase } from '../storage/open-database.ts';
import { removeSpareDatabase } from '../storage/spare-database.ts';
import { createKeptFileStore, type KeptFiles } from './kept-files.ts';

let stores = 0;

/** A device that has room for 100 bytes of files. */
function createDevice(quota = 1000, isPromised = true) {
  const clock = createFakeClock();
  const databaseName = `kept-files-${stores++}`;
  const storage = { estimate: async () => ({ quota, usage: quota }), persisted: async () => isPromised };
  const start = () => createKeptFileStore({ clock, databaseName, storage });
  return { clock, start };
}

test('files outlast the program, and the one that was not opened for the longest time makes room', async () => {
  const { clock, start } = createDevice();
  const first = start().of('room');
  for (const [hash, size] of [
    ['film', 51],
    ['tea', 40],
    ['garden', 40],
  ] as const) {
    await first.keep(hash, new Blob([hash.padEnd(size)]));
    await clock.pass(1000);
  }
  const later = start().of('room');
  expect(await (await later.get('tea'))?.text()).toBe('tea'.padEnd(40));
  await later.keep('letter', new Blob(['letter'.padEnd(40)]));
  const sizes = await Promise.all(
    ['film', 'tea', 'garden', 'letter'].map(async (hash) => (await later.get(hash))?.size),
  );
  expect(sizes).toEqual([undefined, 40, undefined, 40]);
});

test('a forgotten place leaves nothing, not even a file that was still being written', async () => {
  const store = createDevice().start();
  const places = [['room'], ['ann', 'tea'], ['ann', 'trip'], ['ben', 'tea']];
  const keep = (place: readonly string[]) => store.of(...place).keep('photo', new Blob(['photo']));
  const left = async () => {
    const found = await Promise.all(places.map((place) => store.of(...place).get('photo')));
    return places.filter((_, index) => found[index]).map((place) => place.join());
  };
  await Promise.all(places.map(keep));
  await store.forget('ann', 'tea');
  expect(await left()).toEqual(['room', 'ann,trip', 'ben,tea']);
  await store.forget('ann');
  void keep(['room']);
  await store.forget('room');
  expect(await left()).toEqual(['ben,tea']);
  await store.of('ben', 'tea').forget('photo');
  expect(await left()).toEqual([]);
});

test('a member who names the photo of another in a message of their own can take back only that', async () => {
  const room = createDevice().start().of('room');
  await room.keep('photo', new Blob(['photo']), 'ann');
  await room.forget('photo', 'mallory');
  expect((await room.get('photo'))?.size).toBe(5);
  await room.forget('photo', 'ann');
  expect(await room.get('photo')).toBeNull();
});

test('a photo that a member has opened in messages of two others stays until both have taken it back', async () => {
  const room = createDevice().start().of('room');
  for (const order of [
    ['mallory', 'ann'],
    ['ann', 'mallory'],
  ] as const) {
    await room.keep('photo', new Blob(['photo']), 'mallory');
    await room.get('photo', 'ann');
    await room.forget('photo', order[0]);
    expect((await room.get('photo', order[1]))?.size).toBe(5);
    await room.forget('photo', order[1]);
    expect(await room.get('photo')).toBeNull();
  }
});

test('copies stay far below the twentieth of a disk at which a full one can cost the person their keys', async () => {
  const disk = 10_000;
  const room = createDevice(disk, false).start().of('room');
  const photos = Array.from({ length: 100 }, (_, index) => `photo ${index}`);
  for (const photo of photos) await room.keep(photo, new Blob([photo.padEnd(10)]));
  const kept = await Promise.all(photos.map((photo) => room.get(photo)));
  const total = kept.reduce((sum, file) => sum + (file?.size ?? 0), 0);
  expect(total).toBeGreaterThan(disk / 50);
  // messages, boards and what is on its way need space as well
  expect(total).toBeLessThan(disk / 25);
});

test('on a full disk, files make way for keys and messages', async () => {
  const storage = { estimate: async () => ({ quota: 1000 }), persisted: async () => true };
  const room = createKeptFileStore({ clock: createFakeClock(), storage }).of('room');
  const full = new DOMException('The disk is full', 'QuotaExceededError');
  const keep = () => room.keep('photo', new Blob(['photo']));
  const openKeys = () => openDatabase('keys', 1, { upgrade: (fresh) => void fresh.createObjectStore('keys') });

  await keep();
  const opening = vi.spyOn(indexedDB, 'open').mockImplementationOnce(() => {
    throw full;
  });
  onTestFinished(() => opening.mockRestore());
  const keys = await openKeys();
  expect(await room.get('photo')).toBeNull();

  await keep();
  expect(await room.get('photo')).not.toBeNull();
  const turn = unwrap(keys).transaction('keys', 'readwrite');
  Object.defineProperty(turn, 'error', { value: full });
  turn.abort();
  await expect.poll(() => room.get('photo')).toBeNull();
});

test('a window that hangs keeps the others neither from their files nor from space', async () => {
  const storage = { estimate: async () => ({ quota: 1000 }), persisted: async () => true };
  const [room, other] = Array.from({ length: 2 }, () =>
    createKeptFileStore({ clock: createFakeClock(), storage }).of('room'),
  ) as [KeptFiles, KeptFiles];
  await room.keep('photo', new Blob(['photo']));
  const hanging = await openDB('quendle-spare-v1');
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  expectWarning('does not open yet');
  const work = Promise.all([removeSpareDatabase(), removeSpareDatabase(), other.get('photo')]);
  await vi.advanceTimersByTimeAsync(5000);
  expect((await work)[2]).toBeNull();
  hanging.close();
  await other.keep('tea', new Blob(['tea']));
  expect((await room.get('tea'))?.size).toBe(3);
});

test('a file that is taken back while the database opens late goes as soon as it can, and takes no other with it', async () => {
  const storage = { estimate: async () => ({ quota: 1000 }), persisted: async () => true };
  const start = () => createKeptFileStore({ clock: createFakeClock(), storage }).of('room');
  const before = start();
  for (const photo of ['tea', 'garden']) await before.keep(photo, new Blob([photo]), 'ann');
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const { open } = indexedDB;
  const opening = vi.spyOn(indexedDB, 'open').mockImplementationOnce((...which) => {
    vi.advanceTimersByTime(5000);
    return open.apply(indexedDB, which);
  });
  onTestFinished(() => {
    vi.useRealTimers();
    opening.mockRestore();
  });
  const later = start();
  // a caller who notes that it is gone would be wrong if the program ended now
  await expect(later.forget('tea', 'ann')).rejects.toThrow('does not open yet');
  await expect.poll(() => later.get('tea')).toBeNull();
  expect((await later.get('garden'))?.size).toBe(6);
});
