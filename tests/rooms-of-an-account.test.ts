import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';

/** One person with two computers, who signs in with the same key on both. */

const KEY = '1'.repeat(64);

let folder: string;
let relay: Awaited<ReturnType<typeof startPublicRelay>>;
beforeAll(async () => {
  [folder, relay] = await Promise.all([mkdtemp(join(tmpdir(), 'quendle-account-rooms-')), startPublicRelay()]);
});
afterAll(async () => {
  await relay.close();
  await rm(folder, { recursive: true, force: true });
});

async function start(name: string) {
  const person = await startPerson({ relay: relay.url, profile: join(folder, name) });
  return {
    ...person,
    rooms: () => person.evaluate<string>(`document.getElementById('rooms').innerText`),
  };
}

test('whoever signs in on a second device finds their rooms there, and leaves none behind', async () => {
  const [desk, laptop] = await Promise.all([start('desk'), start('laptop')]);
  await desk.signsIn(KEY);
  await desk.startsRoom('Ada', 'Saturday workshop');
  await desk.write('Who brings the tea?');
  await desk.sees('Who brings the tea?');

  await laptop.signsIn(KEY);
  await laptop.clicks('Saturday workshop');
  await laptop.fills('Your name', 'Ada');
  await laptop.clicks('Continue with your Nostr account');
  await laptop.sees('Who brings the tea?');
  await laptop.clicks('Close this room');

  // a room that was never opened here goes with the account
  await desk.clicks('New room or invite link');
  await desk.clicks('New room');
  await desk.fills('Room name (optional)', 'Choir');
  await desk.clicks('Start a room');
  await laptop.sees('Choir');
  await laptop.evaluate(`document.querySelector('.account-button').click()`);
  await laptop.clicks('Sign out');
  await expect.poll(laptop.rooms).not.toContain('Choir');
  await Promise.all([desk.close(), laptop.close()]);
});
