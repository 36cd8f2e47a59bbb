import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import type { FileDecision } from '../../../../lib/files/judge-file.ts';
import { createFrameViewer } from './frame-viewer.tsx';

const DRAWING = '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="30"><rect width="40" height="30"/></svg>';

test('a browser shows a picture in a frame of its own, which ends with the dialog', async () => {
  const viewer = createFrameViewer(document, '/web/public/attachment-frame.html');
  const decision = { name: 'tree.svg', preview: 'image' } as FileDecision;
  const source = new Blob([DRAWING], { type: 'image/svg+xml' });
  const file = { decision, source, envelope: source };
  expect(viewer.canShow(file)).toBe(true);
  await viewer.open(file);
  const frame = page.frameLocator(page.getByTitle('tree.svg'));
  // what is not drawn cannot be pressed, not even by force
  await frame.getByRole('img', { name: 'tree.svg' }).click({ force: true });

  // whose download ended while the first was on screen
  const next = { ...file, decision: { ...decision, name: 'house.svg' } };
  await viewer.open(next);
  const nextFrame = page.frameLocator(page.getByTitle('house.svg'));
  await nextFrame.getByRole('img', { name: 'house.svg' }).click({ force: true });
  viewer.close(next);
  await expect.poll(() => document.querySelector('dialog')).toBeNull();
});
