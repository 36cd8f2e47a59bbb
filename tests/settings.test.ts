/*
 * Runs two programs in one room to show that what Ada chooses in Settings acts on her next message
 * or file, and is still in force once her program has been closed and started again. Both profiles
 * lie in one temporary folder under the person's name, so a second start as 'ada' finds what the
 * first one left. The steps build on each other: the message that was undone and the one left
 * unconfirmed are looked at again after the restart.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, inject, onTestFinished, test } from 'vitest';
import { startPerson } from '../testing/person.ts';

/** The engine's number for the Control key. */
const CONTROL = 2;

test('a choice in Settings counts at once, and after a restart', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'quendle-settings-'));
  // Registered before any program starts, so that the folder goes even when a later step fails.
  // The retries cover files that a closing program still holds.
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }));
  const letter = join(folder, 'letter.txt');
  await writeFile(letter, 'Dear all');

  async function start(name: string) {
    const person = await startPerson({ relay: inject('relay'), files: inject('files'), profile: join(folder, name) });
    const { evaluate, clicks } = person;
    const { send } = person.shell.page();
    return {
      ...person,
      opens: async (...pages: readonly string[]) => {
        for (const page of ['Settings', ...pages]) await clicks(page);
      },
      // A value set from a script fires no event, so the change has to be announced by hand.
      // JSON.stringify turns both strings into literals of the page's source.
      sets: (field: string, value: string) =>
        evaluate(`(() => {
          const field = document.querySelector(${JSON.stringify(field)});
          field.value = ${JSON.stringify(value)};
          field.dispatchEvent(new Event('change', { bubbles: true }));
        })()`),
      // A page cannot put a path into a file input, so the engine is asked to do it, with the
      // handle of the input.
      addsFile: async (file: string) => {
        const { result } = await send('Runtime.evaluate', { expression: `document.querySelector('input[type=file]')` });
        await send('DOM.setFileInputFiles', { objectId: result.objectId ?? '', files: [file] });
      },
      textSize: () => evaluate<string>('getComputedStyle(document.documentElement).fontSize'),
    };
  }

  let ada = await start('ada');
  const ben = await start('ben');
  await ada.startsRoom('Ada', 'Saturday workshop');
  const link = await ada.invites();
  await ben.joins(link, 'Ben');
  await ada.sees('2 here');

  await ada.presses(',', CONTROL);
  await ada.clicks('Messages');
  await ada.sets('#sendDelay', '10');
  await ada.clicksOn('#deliveryReceipts');
  await ada.presses('1', CONTROL);
  await ada.write('Who brings the tea?');
  await ada.clicks('Undo');
  // Undo works only while the message is held back; its text then returns to the field.
  await expect.poll(() => ada.evaluate(`document.getElementById('chatInput').value`)).toBe('Who brings the tea?');
  await ben.write('I bring some biscuits');
  await ada.sees('I bring some biscuits');

  await ada.opens('Display');
  await ada.clicksOn('[value=huge]');
  await expect.poll(ada.textSize).toBe('24px');
  await ada.opens('Privacy');
  await ada.clicks('Where files go');
  await ada.clicksOn('[name=fileWhere][value=off]');
  await ada.clicks('Back');
  await ada.sees('Nowhere');
  await ada.opens('Account');
  await ada.fills('Your name in rooms', 'Ada from the choir');
  await ada.clicks('Save');
  await ben.sees('Sent · no confirmation from Ada from the choir yet');
  await ada.clicks('Saturday workshop');
  await ada.addsFile(letter);
  await ada.sees('File uploads are off on this device.');
  await ada.clicks('Remove letter.txt');

  await ada.close();
  ada = await start('ada');
  expect(await ada.textSize()).toBe('24px');
  await ada.clicks('Saturday workshop');
  await ada.write('Here I am again');
  await ada.sees('Undo');
  // Ada's new message still offers Undo, so the delay has outlived the restart, and the text
  // undone before it was not sent after all.
  expect(await ben.screen()).not.toContain('Who brings the tea?');
  await ben.sees('Here I am again');
  // what has been there for so long would have been confirmed by now
  await expect.poll(ben.screen).toContain('Sent · no confirmation from Ada');

  await ada.addsFile(letter);
  await ada.clicks('Turn on file uploads');
  await ada.clicksOn('[name=fileWhere][value=public]');
  await ada.clicks('Chats');
  await ada.write('For you');
  await ben.sees('For you');
  await ben.sees('letter.txt');
  await Promise.all([ada.close(), ben.close()]);
});
