import { expect, test } from 'vitest';
import { cleanMetadataOnce } from './clean.ts';
import { bytesOf, sample, sampleNames, tattles } from './cleaning/cleaning-fixture.ts';
import { METADATA_CLEANING_MAX_BYTES, REFUSALS } from './cleaning/refusals.ts';

// PDFs are cleaned in the tests beside their cleaner
test.each(sampleNames.filter((name) => !name.endsWith('.pdf')))('%s tells nothing about its sender', async (name) => {
  const file = await sample(name);
  expect(tattles(await bytesOf(file))).toBe(true);
  const clean = await cleanMetadataOnce(file);
  expect(tattles(await bytesOf(clean))).toBe(false);
  expect([clean.name, clean.lastModified]).toEqual([name, 0]);
});

test('a photo comes back upright, without what the camera wrote', async () => {
  const clean = await cleanMetadataOnce(await sample('photo.jpg'));
  const picture = await createImageBitmap(clean, { imageOrientation: 'none' });
  expect([picture.width, picture.height]).toEqual([40, 60]);
  const canvas = new OffscreenCanvas(40, 60).getContext('2d');
  canvas?.drawImage(picture, 0, 0);
  const redAt = (y: number) => canvas?.getImageData(20, y, 1, 1).data[0];
  expect([redAt(5), redAt(55)]).toEqual([expect.closeTo(255, -1), expect.closeTo(0, -1)]);
});

test.each(['gif', 'png', 'webp'])('a moving picture in %s keeps all its frames and goes on for ever', async (kind) => {
  const clean = await cleanMetadataOnce(await sample(`moving.${kind}`));
  const decoder = new ImageDecoder({ data: await clean.arrayBuffer(), type: `image/${kind}` });
  await decoder.tracks.ready;
  expect(decoder.tracks.selectedTrack).toMatchObject({ frameCount: 5, repetitionCount: Number.POSITIVE_INFINITY });
});

const drawing = '<?xml version="1.0"?><svg xmlns="http://www.w3.org/2000/svg" width="4" height="4"/>';

test.each([
  { name: 'drawing.svg', content: drawing, becomes: 'drawing.png', type: 'image/png' },
  { name: 'drawing', content: drawing, becomes: 'drawing.png', type: 'image/png' },
  { name: 'notes.MD', content: '# Notes', becomes: 'notes.MD', type: 'text/plain' },
])('$name becomes $becomes', async ({ name, content, becomes, type }) => {
  const clean = await cleanMetadataOnce(new File([content], name, { type: 'image/jpeg' }));
  expect([clean.name, clean.type]).toEqual([becomes, type]);
});

test('a photo under any name and type stays one', async () => {
  const bytes = await (await sample('photo.jpg')).arrayBuffer();
  const clean = await cleanMetadataOnce(new File([bytes], 'holiday.png', { type: 'image/png' }));
  expect([clean.name, clean.type]).toEqual(['holiday.jpg', 'image/jpeg']);
});

test.each([
  { why: 'is empty', file: new File([], 'a.txt'), text: REFUSALS.file },
  { why: 'can run', file: new File(['MZ\0'], 'a.txt'), text: REFUSALS.file },
  { why: 'is a web page', file: new File(['<html>'], 'a.html'), text: REFUSALS.file },
  { why: 'is a film of pictures', file: new File(['\0\0\0\x1cftypavis'], 'a.avif'), text: REFUSALS.file },
  { why: 'is a broken picture', file: new File(['BM'], 'a.bmp'), text: REFUSALS.file },
  { why: 'is a broken film', file: new File(['\0\0\0\x1cftypisom'], 'a.mp4'), text: REFUSALS.media },
  { why: 'is an archive', file: new File(['PK\x03\x04'], 'a.zip'), text: REFUSALS.document },
  {
    why: 'is too large',
    file: new File([new Uint8Array(METADATA_CLEANING_MAX_BYTES + 1)], 'a.txt'),
    text: REFUSALS.size,
  },
])('a file that $why stays here', async ({ file, text }) => {
  await expect(cleanMetadataOnce(file)).rejects.toThrow(text);
});

test('a file is cleaned once, and a clean one is left alone', async () => {
  const file = new File(['text'], 'a.txt');
  const [one, two] = await Promise.all([cleanMetadataOnce(file), cleanMetadataOnce(file)]);
  expect(two).toBe(one);
  expect(await cleanMetadataOnce(one)).toBe(one);
});

test('a caller that gives up does not stop the cleaning for others', async () => {
  const file = new File(['text'], 'a.txt');
  const given = new AbortController();
  const waiting = cleanMetadataOnce(file, given.signal);
  const other = cleanMetadataOnce(file);
  given.abort(new Error('no longer wanted'));
  await expect(waiting).rejects.toThrow('no longer wanted');
  expect((await other).name).toBe('a.txt');
});
