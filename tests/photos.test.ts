import { readFile } from 'node:fs/promises';
import { resolve } from 'node:path';
import { expect, inject, onTestFinished, test } from 'vitest';
import { systemClock } from '../lib/flow/clock.ts';
import { signEvent } from '../lib/nostr/event.ts';
import { RelayPool } from '../lib/nostr/relay-pool.ts';
import { startServer } from '../testing/local-server.ts';
import { startPerson } from '../testing/person.ts';
import { certificate } from '../testing/tls.ts';

const PHOTO = resolve(import.meta.dirname, '../web/public/chat-art/laugh.png');
const SECRET = new Uint8Array(32).fill(7);

const start = () => startPerson({ relay: inject('relay') });
type Person = Awaited<ReturnType<typeof start>>;

const photosIn = (person: Person, place: string) =>
  person.evaluate<number>(`document.querySelectorAll('${place} .avatar-picture.loaded[src^="data:image/"]').length`);

/** The profile says that the picture lies on a server of theirs. Gives how often that was asked. */
async function publishProfile() {
  let asked = 0;
  const photo = await readFile(PHOTO);
  const server = await startServer(0, certificate(), (_, answer) => {
    asked += 1;
    answer.writeHead(200, { 'Content-Type': 'image/png', 'Access-Control-Allow-Origin': '*' }).end(photo);
  });
  const pool = new RelayPool([inject('relay')], {
    openSocket: (url: string) => new WebSocket(url),
    clock: systemClock,
    random: Math.random,
  });
  const content = JSON.stringify({ name: 'Ada Winter', picture: `https://${server.host}/ada.png` });
  await pool.publish(signEvent({ kind: 0, created_at: Math.floor(Date.now() / 1000), tags: [], content }, SECRET));
  pool.close();
  onTestFinished(server.close);
  return () => asked;
}

test('Ben sees Ada’s photo until she takes it away, and only her own program has asked its server for it', async () => {
  const asked = await publishProfile();
  const [ada, ben] = await Promise.all([start(), start()]);
  await ada.signsIn(Buffer.from(SECRET).toString('hex'));
  await ada.startsRoom('Ada', 'Saturday workshop');
  await ben.joins(await ada.invites(), 'Ben');
  await ada.write('Good morning');
  await ben.sees('Good morning');
  await expect.poll(() => photosIn(ben, '#chatLog')).toBe(1);
  await ben.clicks('View details for Ada');
  await ben.sees('Nostr profile · names and pictures are self-reported.');
  expect(asked()).toBe(1);

  for (const name of ['Room info', 'How you appear', 'Change photo…', 'Remove photo']) await ada.clicks(name);
  await expect.poll(() => photosIn(ben, '#chatLog')).toBe(0);
  await ada.clicks('Use the picture of your Nostr profile');
  await expect.poll(() => photosIn(ben, '#chatLog')).toBe(1);
  await Promise.all([ada.close(), ben.close()]);
});

test('a photo that Ada sets for Ben shows in her conversation and her list of members, and nowhere else', async () => {
  const [ada, ben] = await Promise.all([start(), start()]);
  await ada.startsRoom('Ada', 'Saturday workshop');
  await ben.joins(await ada.invites(), 'Ben');
  await ben.write('Good morning');
  for (const name of ['View details for Ben', 'Set photo on this device']) await ada.clicks(name);
  await ada.sees('Photo for Ben');
  const { send } = ada.shell.page();
  const { result } = await send('Runtime.evaluate', { expression: `document.querySelector('#logoFile')` });
  await send('DOM.setFileInputFiles', { objectId: result.objectId ?? '', files: [PHOTO] });
  for (const name of ['Save photo', 'Close participant details', 'Room info']) await ada.clicks(name);
  await expect.poll(() => photosIn(ada, '#chatLog')).toBe(1);
  await expect.poll(() => photosIn(ada, '#roomDetails')).toBe(1);
  await ben.clicks('Room info');
  await ben.sees('Change the logo');
  expect(await photosIn(ben, 'body')).toBe(0);
  await Promise.all([ada.close(), ben.close()]);
});
