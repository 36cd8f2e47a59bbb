import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { parseLogoRecord } from '../../../lib/chat/logo-image.ts';
import type { StillImage } from '../../../lib/room/wire/roster-profile.ts';
import { squareOf } from './crop.ts';
import { type LogoEditorOptions, openLogoEditor } from './logo-editor.tsx';
import { checkSize } from './open-image.ts';

/** As a camera makes them: nothing in it can be drawn with fewer bytes. */
async function photo(width: number, height: number): Promise<File> {
  const canvas = new OffscreenCanvas(width, height);
  const pixels = new ImageData(width, height);
  for (let at = 0; at < pixels.data.length; at++) pixels.data[at] = at % 4 === 3 ? 255 : (at * 7919) % 251;
  canvas.getContext('2d')?.putImageData(pixels, 0, 0);
  return new File([await canvas.convertToBlob({ type: 'image/png' })], 'photo.png', { type: 'image/png' });
}

function openEditor(image: StillImage | null = null, kind: LogoEditorOptions['kind'] = 'logo') {
  const save = vi.fn(async (_: StillImage | null): Promise<unknown> => null);
  const sheet = openLogoEditor(document, { kind, name: 'Choir', image, life: {}, save });
  return { sheet, save, choose: (file: File) => userEvent.upload(page.getByLabelText('Choose image'), file) };
}

const press = (name: string) => page.getByRole('button', { name }).click();

test('a picture is cropped, shared as a small square, and can be taken away again', async () => {
  const { choose, save, sheet } = openEditor();
  await choose(await photo(400, 300));
  await expect.element(page.getByText('Adjust the crop, then share it with everyone in this room.')).toBeVisible();
  await press('Share logo');
  await expect.poll(() => sheet.current()).toBe(false);
  const logo = save.mock.calls[0]?.[0] as StillImage;
  expect(parseLogoRecord(logo)).toEqual(logo);

  const again = openEditor(logo);
  await press('Remove room logo');
  await expect.poll(() => again.save.mock.calls).toEqual([[null]]);
});

test('a photo that the person sets for another one stays on this device', async () => {
  const { choose, save } = openEditor(null, 'photo');
  await expect.element(page.getByText('This photo stays on this device.')).toBeVisible();
  await choose(await photo(40, 30));
  await press('Save photo');
  await expect.poll(() => save).toHaveBeenCalledOnce();
});

test('nothing but a button closes it while the logo is on its way, and what went wrong is said', async () => {
  const { choose, save, sheet } = openEditor();
  let fail = (_: Error) => {};
  save.mockImplementation(() => new Promise((_, reject) => (fail = reject)));
  await choose(new File(['no picture'], 'letter.png', { type: 'image/png' }));
  await expect.element(page.getByText('Choose a valid PNG, JPG or still WebP image.')).toBeVisible();
  await choose(await photo(40, 30));
  await press('Share logo');
  await expect.poll(() => save).toHaveBeenCalled();
  await userEvent.keyboard('{Escape}{Escape}');
  fail(new Error('No relay took it.'));
  await expect.element(page.getByText('No relay took it.')).toBeVisible();
  expect(sheet.current()).toBe(true);
  await userEvent.keyboard('{Escape}');
  expect(sheet.current()).toBe(false);
});

test.each([
  [4096, 4096, true],
  [4097, 4096, false],
  [8193, 10, false],
  [0, 10, false],
])('a picture of %i by %i pixels may be opened: %s', (width, height, mayBe) => {
  const check = () => checkSize([width, height]);
  if (mayBe) check();
  else expect(check).toThrow('Choose an image up to 16 megapixels and 8,192 pixels per side.');
});

test('a crop moves as far as the zoom leaves room', () => {
  const wide = { width: 400, height: 200 };
  expect(squareOf(wide, { zoom: 1, across: 50, down: 50 })).toEqual({ left: 100, top: 0, side: 200 });
  expect(squareOf(wide, { zoom: 4, across: 100, down: 0 })).toEqual({ left: 350, top: 0, side: 50 });
});
