import { access } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { ORIGIN } from '../../lib/config/endpoints.ts';
import { attachmentViewerAsset } from './attachment-viewer-files.ts';

test.each([
  ['html', 'text/html'],
  ['css', 'text/css'],
  ['js', 'text/javascript'],
])('the viewer has its %s file', async (ending, type) => {
  const file = attachmentViewerAsset(`${ORIGIN}/j/attachment-frame.${ending}#id=1`);
  expect(file?.type).toBe(type);
  await access(join(import.meta.dirname, String(file?.name).replace('desktop/', '')));
});

test.each([
  ['https://example.org/j/attachment-frame.html', null],
  [`${ORIGIN}/j/attachment-frame.html?x`, null],
  [`${ORIGIN.replace('//', '//user@')}/j/attachment-frame.html`, null],
  ['attachment-frame.html', null],
  [`${ORIGIN}/j/`, undefined],
  [`${ORIGIN}/j/attachment-frame.svg`, undefined],
])('%s is answered with %s', (address, answer) => {
  expect(attachmentViewerAsset(address)).toBe(answer);
});
