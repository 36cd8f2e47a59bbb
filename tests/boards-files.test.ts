import { copyFile, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBoards } from '../testing/boards.ts';
import { startFiles } from '../testing/files.ts';

/** Files on cards, and a file server that can be down. */

const PICTURE = join(import.meta.dirname, '../app/src/files/cleaning/samples/photo.jpg');
const LETTER = 'Dear all,\nthe tea is in the cupboard.\n';

const { profiles, openBoards } = await startBoards();
let folder: string;
let isDown = false;
const server = await startFiles({ refuse: (method) => (isDown && method !== 'OPTIONS' ? 503 : undefined) });

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'quendle-files-'));
  await copyFile(PICTURE, join(folder, 'garden.jpg'));
  await writeFile(join(folder, 'letter.txt'), LETTER);
});

afterAll(async () => {
  await server.close();
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
});

test('a photo on a card is there for those who have sent or opened it, although its server has dropped it', async () => {
  const [ada, ben] = await Promise.all([openBoards('ada'), openBoards('ben-2')]);
  await ada.makes('Boat trip');
  await ada.adds('Add a card to To do', 'Life jackets');
  await ben.joinsBoard(await ada.shares());
  await ada.keepsFilesOn(server.url);
  await ada.clicks('Life jackets');
  await ben.clicks('Life jackets');
  await ada.drops(join(folder, 'garden.jpg'));
  const opensPhoto = async (person: typeof ada) => {
    await person.clicks('Open garden.jpg');
    const width = () => person.evaluate<number>(`document.querySelector('#file-preview img')?.naturalWidth`);
    await expect.poll(width).toBeGreaterThan(0);
  };
  await opensPhoto(ben);
  await Promise.all([ada.close(), ben.close()]);

  for (const name of ['ada', 'ben-2']) {
    server.blobs.clear();
    const later = await openBoards(name);
    await later.clicks('Boat trip');
    await later.clicks('Life jackets');
    await opensPhoto(later);
    await later.close();
  }
});

test('a file that a member drops on a card reaches the others, also when the program closes before a server has it', async () => {
  const [ann, ben] = await Promise.all([openBoards('ann'), openBoards('ben')]);
  await ann.makes('Summer party');
  await ann.adds('Add a card to To do', 'Lanterns');
  await ben.joinsBoard(await ann.shares());
  await ann.keepsFilesOn(server.url);
  await ann.clicks('Lanterns');
  await ben.clicks('Lanterns');

  await ann.drops(join(folder, 'garden.jpg'));
  await ben.clicks('Open garden.jpg');
  await expect
    .poll(() => ben.evaluate<number>(`document.querySelector('#file-preview img')?.naturalWidth`))
    .toBeGreaterThan(0);
  await ben.clicks('Close');

  isDown = true;
  await ann.drops(join(folder, 'letter.txt'));
  await ann.sees('Not uploaded.');
  await ann.close();
  isDown = false;
  const again = await profiles.start('ann');
  await ben.savesTo(join(folder, 'saved'));
  await ben.clicks('Download letter.txt');
  await expect.poll(() => readFile(join(folder, 'saved', 'letter.txt'), 'utf8').catch(String)).toBe(LETTER);
  await again.close();
});
