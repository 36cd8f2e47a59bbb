import { expect, test } from 'vitest';
import { meetingCodeTarget } from './meeting-code-links.ts';

const hosts = { home: 'https://app.example/j/', publicHost: 'example.org' };
const target = (link: string) => meetingCodeTarget(new URL(link), hosts);

test.each([
  ['quendle://c/abc-def-gh', '?c=ABCDEFGH'],
  ['quendle://c/0123wxyz', '?c=0123WXYZ'],
  ['https://example.org/c/abcdefgh#', '?c=ABCDEFGH'],
  ['https://example.org/c/ABCDEFGH#river-apply-window-zoom', '?c=ABCDEFGH#river-apply-window-zoom'],
])('%s opens the page at %s', (link, place) => {
  expect(target(link)).toBe(hosts.home + place);
});

test.each([
  // codes
  'quendle://c/abcd-efgh',
  'quendle://c/abcdefg',
  'quendle://c/abcdefghj',
  'quendle://c/abcd%20efgh',
  'quendle://c/abcdefgi',
  'quendle://c/abcdefgl',
  'quendle://c/abcdefgo',
  'quendle://c/abcdefgu',
  // places
  'quendle://c/abcdefgh/',
  'quendle://c:80/abcdefgh',
  'quendle://join/abcdefgh',
  'quendle://c/abcdefgh?c=abcdefgh',
  'http://example.org/c/abcdefgh',
  'https://example.org:8443/c/abcdefgh',
  'https://example.org/j/abcdefgh',
  'https://app.example/c/abcdefgh',
  // words
  'quendle://c/abcdefgh#river-apply-window',
  'quendle://c/abcdefgh#river-apply-window-zoom-zoom',
  'quendle://c/abcdefgh#River-apply-window-zoom',
  'quendle://c/abcdefgh#river-apply-window-quendle',
  'quendle://c/abcdefgh#river_apply_window_zoom',
  'quendle://c/abcdefgh#river%20apply%20window%20zoom',
])('%s opens nothing', (link) => {
  expect(target(link)).toBeNull();
});
