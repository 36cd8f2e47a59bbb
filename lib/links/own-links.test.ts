/*
 * Holds the forms of a link to the one place in the pages that they share. The table of pairs goes
 * there and back: outerLink turns the kept form into what people get, then placeOf and keptLink
 * must bring every spelling home again. Two further tables go to placeOf alone, one with other
 * spellings it accepts and one with near misses that must give null.
 */
import { describe, expect, test } from 'vitest';
import { ORIGIN } from '../config/endpoints.ts';
import { keptLink, outerLink, placeOf, webOriginOf } from './own-links.ts';

const HOST = 'https://chat.example.org';
const MEETING = '#title=Choir&first=2026-01-05T20%3A00&invite=abc&sig=00';

/** What is kept, what people get from a host, and what they get without one. */
const FORMS = [
  ['/j/#abc', 'quendle://join#abc'],
  ['/j/plosket/#/b/tea/c/milk', 'quendle://join#/b/tea/c/milk'],
  [`/n/weekly.html${MEETING}`, `quendle://join${MEETING}`],
  ['/j/?c=ABCDEFGH', 'quendle://c/ABCDEFGH'],
  ['/j/?c=ABCDEFGH#river-apply-window-zoom', 'quendle://c/ABCDEFGH#river-apply-window-zoom'],
] as const;

test.each(FORMS)('a link to %s leads back there from each form that people get', (place, ofProgram) => {
  // The kept address is spelled out here, not imported, so a changed PUBLIC_WEB_HOST fails this
  // test before saved rooms go missing.
  const kept = `https://quendle.invalid${place}`;
  expect(outerLink(kept, null)).toBe(ofProgram);
  expect(outerLink(kept, HOST)).toBe(HOST + place);
  for (const link of [kept, ofProgram, HOST + place, ORIGIN + place]) {
    expect(placeOf(link, HOST)).toBe(place);
    expect(keptLink(link, HOST)).toBe(kept);
  }
});

// The host of the build counts only for a page at ORIGIN. Without one the result is null, and
// outerLink then falls back to "quendle:" links.
test('a page in a browser gives its own address, whatever host it was built with', () => {
  expect(webOriginOf('https://other.example', 'chat.example.org')).toBe('https://other.example');
  expect(webOriginOf(ORIGIN, 'chat.example.org')).toBe(HOST);
  expect(webOriginOf(ORIGIN, undefined)).toBeNull();
});

describe('links', () => {
  // Codes are normalised on the way: abc-def-gh loses its hyphens and becomes ABCDEFGH. The lone
  // "#" behind 0123wxyz is an empty fragment and vanishes.
  test.each([
    ['quendle://join/?x=1#abc', '/j/?x=1#abc'],
    ['https://quendle.invalid/j#abc', '/j/#abc'],
    [`${ORIGIN}/j/?x=1&y#a/b?c`, '/j/?x=1&y#a/b?c'],
    ['quendle://c/abc-def-gh', '/j/?c=ABCDEFGH'],
    ['https://quendle.invalid/c/0123wxyz#', '/j/?c=0123WXYZ'],
  ])('%s leads to %s', (link, place) => {
    expect(placeOf(link, HOST)).toBe(place);
  });

  test.each([
    'quendle://join',
    'quendle://join#',
    'quendle://JOIN#a',
    'quendle://join/x#a',
    'quendle://u@join#a',
    'http://quendle.invalid/j/#a',
    `${HOST}:8443/j/#a`,
    'https://u@quendle.invalid/j/#a',
    'https://:p@quendle.invalid/j/#a',
    'https://quendle.invalid/j/index.html#a',
    'https://quendle.invalid/j/?x=1',
    'https://other.example/j/#a',
    'abc',
    // meeting codes
    'quendle://u@c/abcdefgh',
    'quendle://c/abcd-efgh',
    'quendle://c/abcdefg',
    'quendle://c/abcdefghj',
    'quendle://c/abcd%20efgh',
    'quendle://c/abcdefgi',
    'quendle://c/abcdefgl',
    'quendle://c/abcdefgo',
    'quendle://c/abcdefgu',
    'quendle://c/abcdefgh/',
    'quendle://c:80/abcdefgh',
    'quendle://join/abcdefgh',
    'quendle://c/abcdefgh?c=abcdefgh',
    'http://quendle.invalid/c/abcdefgh',
    'https://quendle.invalid:8443/c/abcdefgh',
    'https://quendle.invalid/j/abcdefgh',
    `${ORIGIN}/c/abcdefgh`,
    // their words
    'quendle://c/abcdefgh#river-apply-window',
    'quendle://c/abcdefgh#river-apply-window-zoom-zoom',
    'quendle://c/abcdefgh#River-apply-window-zoom',
    'quendle://c/abcdefgh#river-apply-window-quendle',
    'quendle://c/abcdefgh#river_apply_window_zoom',
    'quendle://c/abcdefgh#river%20apply%20window%20zoom',
  ])('%s leads nowhere in the pages', (link) => {
    expect(placeOf(link, HOST)).toBeNull();
  });
});
