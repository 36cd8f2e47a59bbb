import { copyFile, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startFiles } from '../testing/files.ts';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';

/** Two people, a relay, a file server that is full, and one that can keep uploads waiting. */

const PICTURE = join(import.meta.dirname, '../app/src/files/cleaning/samples/photo.jpg');
const LETTER = 'Dear all,\nthe tea is in the cupboard.\n';

let folder: string;
let relay: Awaited<ReturnType<typeof startPublicRelay>>;
let full: Awaited<ReturnType<typeof startFiles>>;
let files: Awaited<ReturnType<typeof startFiles>>;
let answerUpload: () => undefined | Promise<undefined> = () => undefined;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'quendle-files-'));
  relay = await startPublicRelay();
  full = await startFiles({ refuse: (method) => (method === 'PUT' ? 507 : undefined) });
  files = await startFiles({ refuse: (method) => (method === 'PUT' ? answerUpload() : undefined) });
  await copyFile(PICTURE, join(folder, 'garden.jpg'));
  await writeFile(join(folder, 'letter.txt'), LETTER);
  // more than the system takes from a program while the receiver does not read
  await writeFile(join(folder, 'report.txt'), 'All is well. '.repeat(3_000_000));
});

afterAll(async () => {
  await Promise.all([relay.close(), full.close(), files.close()]);
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
});

async function start(name: string) {
  const person = await startPerson({ relay: relay.url, files: [full.url, files.url], profile: join(folder, name) });
  const { send } = person.shell.page();
  return {
    ...person,
    /** Chooses files as the system's own dialog does after a press on "Add files". */
    async chooses(...names: readonly string[]) {
      const { result } = await send('Runtime.evaluate', { expression: `document.querySelector('input[type=file]')` });
      const chosen = names.map((each) => join(folder, each));
      await send('DOM.setFileInputFiles', { objectId: result.objectId ?? '', files: chosen });
    },
    windows: async () => (await send('Target.getTargets')).targetInfos.map(({ title }) => title),
    savesTo: (downloadPath: string) => send('Page.setDownloadBehavior', { behavior: 'allow', downloadPath }),
  };
}

test('files arrive with their message and open; what a server refuses goes to the next one, and what the person stops sends nothing', async () => {
  const [ada, ann] = await Promise.all([start('ada'), start('ann')]);
  await ada.startsRoom('Ada');
  const link = await ada.invites();
  await ann.joins(link, 'Ann');
  await ada.sees('2 here');

  await ada.chooses('garden.jpg', 'letter.txt');
  await ada.sees('Files you send are stored on 127.0.0.1');
  await ada.write('For you');
  await ada.sees('127.0.0.1 didn’t take garden.jpg.');
  expect(await ann.screen()).not.toContain('For you');

  await ada.clicks('Send it to 127.0.0.1');
  await ada.clicks('Send');
  await ann.sees('For you');
  await ann.clicks('Open letter.txt');
  await ann.sees('the tea is in the cupboard');
  await ann.clicks('Open garden.jpg');
  await expect.poll(() => ann.evaluate(`document.querySelector('.picture > img')?.naturalWidth`)).toBeGreaterThan(0);
  expect(await ann.windows()).not.toContain('garden.jpg');
  await ann.clicks('View garden.jpg');
  await expect.poll(ann.windows).toContain('garden.jpg');
  await ann.savesTo(join(folder, 'saved'));
  await ann.clicks('Save letter.txt');
  await expect.poll(() => readFile(join(folder, 'saved', 'letter.txt'), 'utf8').catch(String)).toBe(LETTER);

  let letGo = () => {};
  const held = new Promise<undefined>((resolve) => {
    letGo = () => resolve(undefined);
  });
  answerUpload = () => held;
  await ada.chooses('report.txt');
  await ada.write('The report');
  await ada.sees('Uploading to 127.0.0.1');
  await ada.clicks('Stop and remove report.txt');
  letGo();
  await ada.clicks('Send');
  await ann.sees('The report');
  expect(await ann.screen()).not.toContain('report.txt');
  expect(files.blobs.size).toBe(2);
  await Promise.all([ada.close(), ann.close()]);
});

/** How many files this device has copies of. */
const COPIES = `navigator.storageBuckets.open('quendle-spare').then(({ indexedDB }) => new Promise((done, failed) => {
  const opening = indexedDB.open('quendle-spare-v1');
  opening.onerror = failed;
  opening.onsuccess = () => {
    const counting = opening.result.transaction('envelopes').objectStore('envelopes').count();
    opening.result.close();
    counting.onsuccess = () => done(counting.result);
  };
}))`;

test('photos that their server drops stay with those who have sent or opened them, until they are retracted or the room is forgotten', async () => {
  const [ada, ann] = await Promise.all([start('ada-2'), start('ann-2')]);
  await ada.startsRoom('Ada', 'Boats');
  await ann.joins(await ada.invites(), 'Ann');
  await ada.sees('2 here');
  answerUpload = () => undefined;
  await ada.chooses('garden.jpg');
  await ada.write('For you');
  await ada.clicks('Send it to 127.0.0.1');
  await ada.clicks('Send');
  const opensPhoto = async (person: typeof ann) => {
    await person.clicks('Open garden.jpg');
    const width = () => person.evaluate(`document.querySelector('.picture > img')?.naturalWidth`);
    await expect.poll(width).toBeGreaterThan(0);
  };
  await opensPhoto(ann);
  await Promise.all([ada.close(), ann.close()]);
  files.blobs.clear();

  const again = await start('ann-2');
  await again.clicks('Boats');
  await opensPhoto(again);
  expect([files.blobs.size, await again.evaluate(COPIES)]).toEqual([0, 1]);
  for (const press of ['Menu for Boats', 'Forget room…', 'Forget room']) await again.clicks(press);
  await expect.poll(() => again.evaluate(COPIES)).toBe(0);

  const sender = await start('ada-2');
  await sender.clicks('Boats');
  await opensPhoto(sender);
  await expect.poll(() => files.blobs.size).toBe(1);
  expect(await sender.evaluate(COPIES)).toBe(1);
  await sender.actsOnMessageOf('Ada');
  for (const press of ['Retract message', 'Retract message']) await sender.clicks(press);
  await expect.poll(() => sender.evaluate(COPIES)).toBe(0);
  await Promise.all([again.close(), sender.close()]);
});
