import { access } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { ORIGIN } from '../../lib/config/endpoints.ts';
import { createAttachmentViewerFiles } from './attachment-viewer-files.ts';

const viewerAsset = createAttachmentViewerFiles(fileURLToPath(new URL('attachment-viewer', import.meta.url)));

test.each([
  ['html', 'text/html'],
  ['css', 'text/css'],
  ['js', 'text/javascript'],
])('the viewer has its %s file', async (ending, type) => {
  const file = viewerAsset(`${ORIGIN}/j/attachment-frame.${ending}#id=1`);
  expect(file?.type).toBe(type);
  await access(file?.path ?? '');
});

test.each([
  ['https://example.org/j/attachment-frame.html', null],
  [`${ORIGIN}/j/attachment-frame.html?x`, null],
  [`${ORIGIN.replace('//', '//user@')}/j/attachment-frame.html`, null],
  ['attachment-frame.html', null],
  [`${ORIGIN}/j/`, undefined],
  [`${ORIGIN}/j/attachment-frame.svg`, undefined],
])('%s is answered with %s', (address, answer) => {
  expect(viewerAsset(address)).toBe(answer);
});
