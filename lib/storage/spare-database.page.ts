/*
 * Tries the spare database with real connections, where each `openWindow` result holds its own
 * connection as a separate window would. Both tests remove the database under open connections and
 * then poll until the windows can use it again, since closing and reopening take a moment.
 */
import type { DBSchema } from 'idb';
import { beforeEach, expect, test } from 'vitest';
import { pause, systemClock } from '../flow/clock.ts';
import { eraseDevice } from './erase-device.ts';
import { removeSpareDatabase, spareConnection } from './spare-database.ts';

interface Schema extends DBSchema {
  photos: { key: string; value: string };
}

const openWindow = () => spareConnection<Schema>((fresh) => void fresh.createObjectStore('photos'));

// other tests in this browser keep files there
beforeEach(removeSpareDatabase);

test.each([
  ['a full disk', removeSpareDatabase],
  ['a browser that forgets', () => eraseDevice(systemClock)],
])(
  'what people can do without makes way for %s while windows have it open, and can be kept there again',
  async (_, remove) => {
    const [first, second] = [openWindow(), openWindow()];
    // Calls `connect` on each read, because a connection from before the removal has been closed.
    async function photosIn(connect: typeof first): Promise<readonly string[]> {
      const { store, done } = (await connect()).transaction('photos');
      return (await Promise.all([store.getAll(), done]))[0];
    }
    const photos = () => Promise.all([first, second].map(photosIn));
    await (await first()).put('photos', 'tea', 'tea');
    expect(await photos()).toEqual([['tea'], ['tea']]);
    await remove();
    // A failed read yields the error's name, which does not match, so the poll tries again instead
    // of ending the test.
    await expect.poll(() => photos().catch((error) => error.name)).toEqual([[], []]);
    await (await second()).put('photos', 'garden', 'garden');
    expect(await photos()).toEqual([['garden'], ['garden']]);
    await removeSpareDatabase();
  },
);

test('a window that opened the database while it made way can keep things there again', async () => {
  const other = openWindow();
  // Even rounds pause for 0 ms and odd ones for 1 ms, so that the removal meets the opening at
  // different moments.
  for (let round = 0; round < 60; round++) {
    await (await other()).put('photos', 'tea', 'tea').catch(() => {});
    const connect = openWindow();
    const opening = connect().catch(() => {});
    await pause(systemClock, round % 2);
    await removeSpareDatabase();
    await opening;
    const keep = async () => (await connect()).put('photos', 'garden', 'garden');
    // `put` resolves with the key, so 'garden' means that the photo was accepted.
    await expect.poll(() => keep().catch((error) => error.name)).toBe('garden');
  }
  await removeSpareDatabase();
});
