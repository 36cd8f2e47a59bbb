import { expect, test } from 'vitest';
import { keepProfiles } from '../testing/kept-profiles.ts';

const KEY = '1'.repeat(64);

const profiles = await keepProfiles();

async function start(name: string) {
  const person = await profiles.start(name);
  return {
    ...person,
    rooms: () => person.evaluate<string>(`document.getElementById('rooms').innerText`),
    /** The records in whose names the room stands, without its id. */
    recordsOf: (roomId: string) =>
      person.evaluate<readonly string[]>(
        `Object.keys(localStorage).filter((name) => name.includes('${roomId}')).map((name) => name.replace(/[0-9a-f]{64}/g, '*'))`,
      ),
    /** How much the archive holds, of all rooms. */
    archived: () =>
      person.evaluate<number>(`new Promise((done, failed) => {
        const opening = indexedDB.open('quendle-room-archive-v1');
        opening.onerror = failed;
        opening.onsuccess = () => {
          const counting = opening.result.transaction('events').objectStore('events').count();
          counting.onsuccess = () => {
            opening.result.close();
            done(counting.result);
          };
        };
      })`),
  };
}

test('a room that a member forgets is gone from all their devices, and stays away', async () => {
  const [desk, laptop] = await Promise.all([start('desk'), start('laptop')]);
  await desk.signsIn(KEY);
  await desk.startsRoom('Ada', 'Choir');
  await desk.write('Who sings the low part?');
  await desk.sees('Who sings the low part?');
  const link = await desk.invites();
  await laptop.signsIn(KEY);
  await expect.poll(laptop.rooms).toContain('You: Who sings the low part?');
  await laptop.clicks('Choir');
  await laptop.clicks('Continue as Ada');
  await laptop.sees('Who sings the low part?');
  await laptop.fills('Message', 'I could');
  const roomId = await desk.evaluate<string>(`document.querySelector('.roomRow').dataset.room`);
  await expect.poll(laptop.archived).toBeGreaterThan(0);

  // on one device it is on screen, on the other something is being written there
  await desk.clicks('Menu for Choir');
  await desk.clicks('Forget room…');
  await desk.sees('from your Nostr room bookmarks on all devices');
  await desk.clicks('Forget room');
  for (const device of [desk, laptop]) {
    await device.sees('No rooms on this device yet');
    await device.sees('Start a room');
    await expect.poll(() => device.recordsOf(roomId)).toEqual(['quendle.bookmarks.*.*']);
    await expect.poll(device.archived).toBe(0);
  }

  await desk.close();
  const [again, tablet] = await Promise.all([start('desk'), start('tablet')]);
  await tablet.signsIn(KEY);
  await again.opens(link);
  await again.sees('You have been invited to this room.');
  expect(await tablet.rooms()).toBe('No rooms on this device yet');
  await Promise.all([again.close(), laptop.close(), tablet.close()]);
});
