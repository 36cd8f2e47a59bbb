import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';
import { startRoomKeeper } from '../testing/room-keeper.ts';
import { startStorageNode } from '../testing/storage-node.ts';

/** A group that keeps its files on a computer of its own. */

const PICTURE = join(import.meta.dirname, '../app/src/files/cleaning/samples/photo.jpg');

let folder: string;
let relay: Awaited<ReturnType<typeof startPublicRelay>>;
beforeAll(async () => {
  [folder, relay] = await Promise.all([mkdtemp(join(tmpdir(), 'quendle-group-files-')), startPublicRelay()]);
});
afterAll(async () => {
  await relay.close();
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
});

test('a picture waits for the group’s own computer while text messages go ahead, and arrives there once', async () => {
  const keeper = await startRoomKeeper(relay.url);
  const node = await startStorageNode(keeper);
  const [ada, ann] = await Promise.all(
    ['Ada', 'Ann'].map(async (name) => {
      const person = await startPerson({ relay: relay.url, profile: join(folder, name) });
      await person.joins(keeper.link, name);
      return person;
    }),
  );
  if (!ada || !ann) throw new Error('Nobody came.');
  await ada.sees('3 here');
  await keeper.keepFilesOn(node.base);

  await ada.clicks('Room info');
  await ada.sees('Files in this room go to the group’s own storage.');
  await ada.clicks('Close');
  const { send } = ada.shell.page();
  const { result } = await send('Runtime.evaluate', { expression: `document.querySelector('input[type=file]')` });
  await send('DOM.setFileInputFiles', { objectId: result.objectId ?? '', files: [PICTURE] });
  await ada.sees('Group files will be available once the keeper has let this device in.');
  await ada.write('The garden');
  await ada.write('Are you there?');
  await ann.sees('Are you there?');
  expect(await ann.screen()).not.toContain('The garden');

  keeper.letIn(node.base);
  await ann.sees('The garden');
  await ann.clicks('Open photo.jpg');
  // her own device has to be let in first
  await ann.sees('Group files will be available');
  const triesAgain = `[...document.querySelectorAll('button')].find(({ ariaLabel }) => ariaLabel === 'Try again photo.jpg')?.click()`;
  const width = async () => {
    await ann.evaluate(triesAgain);
    return ann.evaluate(`document.querySelector('.picture > img')?.naturalWidth`);
  };
  await expect.poll(width, { interval: 500 }).toBeGreaterThan(0);
  expect(node.blobs.size).toBe(1);
  expect(node.requests.filter((each) => each.startsWith('PUT') && each.endsWith('201'))).toHaveLength(1);
  await Promise.all([ada.close(), ann.close(), keeper.close(), node.close()]);
});
