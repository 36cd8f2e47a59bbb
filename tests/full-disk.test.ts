import { execFileSync } from 'node:child_process';
import { closeSync, openSync, writeSync } from 'node:fs';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { atBoards } from '../testing/boards-frame.ts';
import { startFiles } from '../testing/files.ts';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay, startRelay } from '../testing/relay.ts';
import { isCopied } from '../testing/second-copy.ts';

const MEGABYTE = 2 ** 20;

/** Only Linux has such a disk, and only for a user who may mount it. */
async function smallDisk() {
  const folder = await mkdtemp(join(tmpdir(), 'quendle-disk-'));
  try {
    execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=200m', 'tmpfs', folder], { stdio: 'ignore' });
  } catch {
    await rm(folder, { recursive: true, maxRetries: 5 });
    return null;
  }
  const filling = join(folder, 'filling');
  return {
    folder,
    /** Fills the disk to the last byte. */
    fill() {
      const file = openSync(filling, 'a');
      for (let size = MEGABYTE; size >= 1; size /= 2) while (hasWritten(file, size));
      closeSync(file);
    },
    makeSpace: () => rm(filling),
    async remove() {
      execFileSync('umount', ['--lazy', folder]);
      await rm(folder, { recursive: true, maxRetries: 5 });
    },
  };
}

function hasWritten(file: number, size: number): boolean {
  try {
    return writeSync(file, new Uint8Array(size)) === size;
  } catch {
    return false;
  }
}

const NO_SPACE = 'This device has no space left to keep anything.';

test('a full disk takes no room, no draft and no message', async ({ skip }) => {
  const disk = (await smallDisk()) ?? skip('This system lets nobody mount a small disk.');
  onTestFinished(disk.remove);
  const relay = await startRelay();
  const start = () => startPerson({ relay: relay.url, profile: join(disk.folder, 'profile') });
  const ada = await start();
  await ada.startsRoom('Ada', 'Boats');
  await ada.sees('Nothing has been said here yet');
  await relay.close();
  await ada.write('The blue one leaks');
  await ada.sees('The blue one leaks');
  await ada.fills('Message', 'Then we take');
  // closing does not wait for the second copy
  await isCopied(ada);
  await ada.close();

  disk.fill();
  for (let time = 0; time < 2; time++) {
    const full = await start();
    // the engine may still find a little space for itself
    await expect.poll(full.screen).toMatch(/Boats|Quendle cannot reach what it keeps on this device/);
    await full.close();
    disk.fill();
  }

  await disk.makeSpace();
  const later = await start();
  await later.clicks('Boats');
  await later.sees('The blue one leaks');
  const draft = () => later.evaluate(`document.querySelector('#chatForm textarea').value`);
  await expect.poll(draft).toBe('Then we take');

  disk.fill();
  await later.clicks('Send');
  await later.sees(NO_SPACE);
  await later.write('the red one');
  await later.sees('the red one');
  await disk.makeSpace();
  await expect.poll(later.screen).not.toContain(NO_SPACE);
  process.kill((await later.shell.engine()) as number, 'SIGKILL');
  await later.ended;

  const last = await start();
  await last.clicks('Boats');
  for (const text of ['The blue one leaks', 'Then we take', 'the red one']) await last.sees(text);
  await last.close();
});

test('on a full disk, copies of files make way for what people say', async ({ skip }) => {
  const disk = (await smallDisk()) ?? skip('This system lets nobody mount a small disk.');
  onTestFinished(disk.remove);
  const [relay, files] = await Promise.all([startPublicRelay(), startFiles({})]);
  onTestFinished(() => void Promise.all([relay.close(), files.close()]));
  const start = () => startPerson({ relay: relay.url, files: [files.url], profile: join(disk.folder, 'profile') });
  const ada = await start();
  await ada.startsRoom('Ada', 'Boats');
  await ada.sees('Nothing has been said here yet');
  const { send } = ada.shell.page();
  const { result } = await send('Runtime.evaluate', { expression: `document.querySelector('input[type=file]')` });
  const report = join(disk.folder, 'report.txt');
  await writeFile(report, 'All is well. '.repeat(MEGABYTE));
  await send('DOM.setFileInputFiles', { objectId: result.objectId ?? '', files: [report] });
  await ada.write('The report');
  await ada.sees('The report');

  disk.fill();
  for (const text of ['The blue one leaks', 'Then we take the red one']) {
    await ada.write(text);
    await ada.sees(text);
  }
  await isCopied(ada);
  await expect.poll(ada.screen).not.toContain(NO_SPACE);
  process.kill((await ada.shell.engine()) as number, 'SIGKILL');
  await ada.ended;
  const again = await start();
  await again.clicks('Boats');
  for (const text of ['The report', 'The blue one leaks', 'Then we take the red one']) await again.sees(text);
  await again.close();
});

test('a board says that the disk is full, and keeps what was written until there is space', async ({ skip }) => {
  const disk = (await smallDisk()) ?? skip('This system lets nobody mount a small disk.');
  onTestFinished(disk.remove);
  const relay = await startRelay();
  onTestFinished(() => relay.close());
  const person = await startPerson({ relay: relay.url, profile: join(disk.folder, 'profile') });
  onTestFinished(() => person.close());
  await person.signsIn('11'.repeat(32));
  for (const name of ['Boards', 'Your own boards']) await person.clicks(name);
  const ada = atBoards(person);
  await ada.makes('Party');
  await ada.sees('To do');
  disk.fill();
  await ada.adds('Add a card to To do', 'Tea');
  await ada.sees('Your last change is kept in this window');
  await ada.adds('Add a card to To do', 'Cake');
  await ada.sees('so this is not saved yet');
  await disk.makeSpace();
  await expect.poll(ada.screen).not.toContain('Your last change is kept in this window');
  await ada.clicks('Add');
  await expect.poll(ada.cards).toEqual(expect.arrayContaining(['Tea', 'Cake']));
});
