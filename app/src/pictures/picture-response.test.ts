import { expect, test } from 'vitest';
import { pictureExpiry, readPicture } from './picture-response.ts';

const NOW = Date.parse('2026-01-01T12:00:00Z');
const WEEK = 604_800;

test.each([
  [{}, WEEK],
  [{ 'Cache-Control': 'public, max-age="60"', Age: '30' }, 30],
  [{ 'Cache-Control': 'max-age=99999999' }, WEEK],
  [{ 'Cache-Control': 's-maxage=5, no-store' }, -NOW / 1000],
  [{ Vary: '*' }, -NOW / 1000],
  [{ Expires: 'Thu, 01 Jan 2026 12:01:00 GMT' }, 60],
  [{ Expires: 'soon' }, WEEK],
])('with %j a picture is good for %i seconds', (headers, seconds) => {
  expect((pictureExpiry(new Headers(headers), NOW) - NOW) / 1000).toBe(seconds);
});

test('what is no picture, or too large for one, is not taken', async () => {
  const respond = (body: BodyInit, headers: Record<string, string>, status = 200) =>
    readPicture(new Response(body, { status, headers }));
  const png = { 'Content-Type': 'image/PNG; charset=x' };
  expect(await respond('pixels', png)).toMatchObject({ size: 6, type: 'image/png' });
  expect(await respond('<svg/>', { 'Content-Type': 'image/svg+xml' })).toBeNull();
  expect(await respond('gone', png, 404)).toBeNull();
  expect(await respond('', png)).toBeNull();
  expect(await respond('pixels', { ...png, 'Content-Length': '2000000' })).toBeNull();
  expect(await respond('x'.repeat(1_048_577), png)).toBeNull();
});
