import { resolve } from 'node:path';
import { expect, inject, test } from 'vitest';
import { startPerson } from '../testing/person.ts';

const start = () => startPerson({ relay: inject('relay') });

test('members answer each other with any emoji, and send stickers and GIFs', async () => {
  const [ada, ben] = await Promise.all([start(), start()]);
  await ada.startsRoom('Ada', 'Saturday workshop');
  await ben.joins(await ada.invites(), 'Ben');
  await ada.write('Look what sat in the garden');
  await ben.sees('Look what sat in the garden');

  /** Each reaction that stands under a message, and how many people meant it. */
  const reactions = (person: typeof ada) =>
    person.evaluate<string[]>(`[...document.querySelectorAll('.reactions button')].map(({ ariaLabel }) => ariaLabel)`);
  await ben.evaluate(`document.querySelector('#chatLog .msg').focus()`);
  for (const name of ['React to message from Ada', 'More emoji reactions', '🦊 Fox']) await ben.clicks(name);
  await expect.poll(() => reactions(ada)).toEqual(['Add 🦊 reaction, 1']);
  await ada.clicks('Add 🦊 reaction, 1');
  await expect.poll(() => reactions(ben)).toEqual(['Remove 🦊 reaction, 2']);
  await ada.clicks('Remove 🦊 reaction, 2');
  await expect.poll(() => reactions(ben)).toEqual(['Remove 🦊 reaction, 1']);

  for (const [tab, item] of Object.entries({ Stickers: 'Add Laugh.png', GIFs: 'Add Coffee.gif' })) {
    for (const name of ['Emoji, GIFs and stickers', tab, item, 'Send']) await ada.clicks(name);
  }
  const pictures = `[...document.querySelectorAll('.artwork img.loaded')].map(({ alt, currentSrc }) => alt + ' ' + currentSrc.split('/').at(-1))`;
  await expect
    .poll(() => ben.evaluate<string[]>(pictures))
    .toEqual(['Sticker: Laugh laugh.webp', 'GIF: Coffee coffee.animated.webp']);
  await ben.clicks('Expand Coffee');
  const large = `(({ alt, width }) => [alt, width])(document.querySelector('dialog[open] img.loaded') ?? {})`;
  await expect.poll(() => ben.evaluate(large)).toEqual(['GIF: Coffee', 320]);
  await ben.clicks('Close');
  await Promise.all([ada.close(), ben.close()]);
});

test('all members see the logo that one of them gives the room', async () => {
  const [ada, ben] = await Promise.all([start(), start()]);
  await ada.startsRoom('Ada', 'Saturday workshop');
  await ben.joins(await ada.invites(), 'Ben');
  // the sheet grows with each person
  await ada.sees('2 here');
  for (const name of ['Room info', 'Change the logo']) await ada.clicks(name);
  await ada.sees('Logo for Saturday workshop');
  const { send } = ada.shell.page();
  const { result } = await send('Runtime.evaluate', { expression: `document.querySelector('#logoFile')` });
  const files = [resolve(import.meta.dirname, '../web/public/chat-art/laugh.png')];
  await send('DOM.setFileInputFiles', { objectId: result.objectId ?? '', files });
  await ada.sees('Adjust the crop');
  await ada.clicks('Share logo');
  const logo = `document.querySelector('#rooms .avatar-picture.loaded')?.src.slice(0, 22)`;
  await expect.poll(() => ben.evaluate<string>(logo)).toBe('data:image/webp;base64');
  await Promise.all([ada.close(), ben.close()]);
});
